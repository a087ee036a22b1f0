/** The folders and stores of the user's data, and the addresses under which the window shows what lies in them. */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { isEphemeralSession } from '../../common/lib/sharedUse/options.ts'
import type { LocalSettings } from '../../common/types/settings.ts'
import { emitStored } from '../kernel/eventBus.ts'
import { appShutdown } from '../kernel/shutdown.ts'
import { createZmbxMedia } from '../kernel/zmbxMedia.ts'
import { demoWipeSteps, wipeDemoStores, wireUserDataStores } from '../persist/userDataStores.ts'
import { getAudioDir, getGamesDir, getMediaDir } from '../persist/userDataPaths.ts'

export const zmbxMedia = createZmbxMedia({ media: getMediaDir, games: getGamesDir })

export function createUserFolders() {
  for (const folder of [getMediaDir(), join(getMediaDir(), 'input'), getAudioDir()]) mkdirSync(folder, { recursive: true })
}

/** Under Shared Use the stores may keep nothing; what a crashed run left behind goes before the window can read it. */
export async function wireStores(settings: LocalSettings, cancelConversationTurn: (conversationKey: string) => void) {
  const isDemoMode = () => isEphemeralSession(settings)
  wireUserDataStores({ isDemoMode, emitStored, cancelConversationTurn })
  if (isDemoMode()) await wipeDemoStores()
}

export function registerStoreShutdown() {
  for (const step of demoWipeSteps) appShutdown.register(step)
}
