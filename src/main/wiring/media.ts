import { createZmbxMedia } from '../kernel/files/zmbxMedia.ts'
import { getGamesDir, getMediaDir } from '../persist/userDataPaths.ts'

/** The one way from the addresses of the user's media and games to their files. */
export const zmbxMedia = createZmbxMedia({ media: getMediaDir, games: getGamesDir })
