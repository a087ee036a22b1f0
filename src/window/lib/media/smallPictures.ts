/** Small pictures of what lies in the media folder are kept beside the originals, in the folder `small`. */
import { smallPicturePath } from '../../../common/lib/media/smallPictures.ts'

const MEDIA = 'zmbx-media://media/'

export const isInMediaFolder = (url: string): boolean => url.startsWith(MEDIA)

/** Anything that doesn't lie in the media folder is its own small picture. */
export function smallPictureUrl(url: string): string {
  return isInMediaFolder(url) ? MEDIA + smallPicturePath(url.slice(MEDIA.length)) : url
}
