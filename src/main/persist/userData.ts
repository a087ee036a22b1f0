/**
 * The user's data: its folders, and a store for each kind. A Shared Use run keeps them apart from the user's own, so they
 * are also wiped together, before and after a run whose data isn't kept, and held while the mode is switched.
 */
import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { inEnglish } from '../../common/lib/codedTexts.ts'
import { whyNotWritten } from '../kernel/files/whyNotWritten.ts'
import type { ShutdownCause } from '../kernel/lifecycle/shutdown.ts'
import { externalResourcesDir } from '../kernel/resources/resourcesRoot.ts'
import { createAgentSessionFiles } from './agentSessionFiles.ts'
import { createAgentTaskFiles } from './agentTaskFiles.ts'
import { createAudioFiles } from './audioFiles.ts'
import { createChannelMessageMap } from './channelMessageMap.ts'
import { createConversationFiles, type ConversationFileDeps } from './conversationFiles.ts'
import { createGrantsStore } from './grantsStore.ts'
import { createDiskWrites } from './kit/diskWrites.ts'
import { createMediaItemFiles } from './mediaItemFiles.ts'
import { createPreferencesFile } from './preferencesFile.ts'
import { createRagDocumentFiles } from './ragDocumentFiles.ts'
import { getAudioDir, getMediaDir, setUserDataFallback } from './userDataPaths.ts'
import { createVisitorFiles } from './visitorFiles.ts'
import { createWorkspaceStateFiles } from './workspaceStateFiles.ts'

export type UserData = ReturnType<typeof createUserData>

/** Touches no file yet. */
export function createUserData(given: Omit<ConversationFileDeps, 'writes'>) {
  const writes = createDiskWrites()
  const deps = { ...given, writes }
  const conversations = createConversationFiles(deps)
  const agentSessions = createAgentSessionFiles(deps)
  const agentWorkspace = createWorkspaceStateFiles(deps)
  const agentTasks = createAgentTaskFiles(deps)
  const channelMessages = createChannelMessageMap(deps)
  const mediaItems = createMediaItemFiles(deps)
  const preferences = createPreferencesFile(deps)
  const grants = createGrantsStore(deps)
  const ragDocuments = createRagDocumentFiles(deps)
  const visitorFiles = createVisitorFiles(deps)

  /** The teardown's steps, in their order. Given a cause, a wipe also refuses what the window still writes afterwards. */
  const demoWipeSteps = Object.entries({
    'demo conversations': conversations,
    'demo agent sessions': agentSessions,
    'demo agent workspace': agentWorkspace,
    'demo agent tasks': agentTasks,
    'demo channel messages': channelMessages,
    'demo media records': mediaItems,
    'demo preferences': preferences,
    'demo permission grants': grants,
    'demo rag documents': ragDocuments,
    "visitors' pictures and sounds": visitorFiles,
  }).map(([name, { wipeDemo }]) => ({ name, run: (cause?: ShutdownCause) => wipeDemo(cause) }))

  /** A run that crashed may have left its data behind. */
  async function wipeDemo(): Promise<void> {
    await Promise.all(demoWipeSteps.map(({ run }) => run()))
  }

  return {
    /** Before the window can read anything. */
    async open(): Promise<void> {
      createUserFolders()
      if (given.isVisitor()) await wipeDemo()
    },
    conversations,
    agentSessions,
    agentWorkspace,
    agentTasks,
    channelMessages,
    mediaItems,
    preferences,
    grants,
    ragDocuments,
    noteVisitorFile: visitorFiles.noteVisitorFile,
    noteVisitorMark: visitorFiles.noteVisitorMark,
    saveGeneratedAudioFile: createAudioFiles(visitorFiles).saveGeneratedAudioFile,
    demoWipeSteps,
    /** For each new visitor. */
    wipeDemo,
    holdWrites: writes.hold,
    resumeWrites: writes.resume,
    finishWrites: writes.finish,
  }
}

function createUserFolders() {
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
