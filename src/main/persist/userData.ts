/** The folders and stores of the user's data. */
import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { inEnglish } from '../../common/lib/codedTexts.ts'
import { isEphemeralSession } from '../../common/lib/sharedUse/options.ts'
import type { LocalSettings } from '../../common/types/settings.ts'
import { emitStored } from '../kernel/events/eventBus.ts'
import { whyNotWritten } from '../kernel/files/whyNotWritten.ts'
import { externalResourcesDir } from '../kernel/resources/resourcesRoot.ts'
import type { ConversationFileDeps } from './conversationFiles.ts'
import { getAudioDir, getMediaDir, setUserDataFallback } from './userDataPaths.ts'
import { wipeDemoStores, wireUserDataStores } from './userDataStores.ts'

export function createUserFolders() {
  setUserDataFallback(() => join(externalResourcesDir(), 'service', 'static'))
  const folders = [getMediaDir(), join(getMediaDir(), 'input'), getAudioDir()]
  // Chats are nobody else's business on this computer.
  try {
    for (const folder of folders) mkdirSync(folder, { recursive: true, mode: 0o700 })
  } catch (error) {
    const why = whyNotWritten(error)
    const reason = typeof why === 'string' ? why : inEnglish(why)
    throw new Error(`Your chats and files belong in ${dirname(getMediaDir())}. ${reason}`, { cause: error })
  }
}

/** Under Shared Use the stores may keep nothing; what a crashed run left behind goes before the window can read it. */
export async function wireStores(
  settings: LocalSettings,
  collaborators: Pick<ConversationFileDeps, 'tellUser' | 'cancelConversationTurn'>,
) {
  const isDemoMode = () => isEphemeralSession(settings)
  wireUserDataStores({ isDemoMode, emitStored, ...collaborators })
  if (isDemoMode()) await wipeDemoStores()
}
