/**
 * The nine stores that a Shared Use run keeps apart from the user's own data, together: wired at the start, wiped
 * before and after a run whose data isn't kept, and held while the mode is switched.
 */
import type { ShutdownStep } from '../kernel/lifecycle/shutdown.ts'
import { setAgentSessionFileDeps, wipeDemoAgentSessions } from './agentSessionFiles.ts'
import { setAgentTaskFilesDeps, wipeDemoAgentTasks } from './agentTaskFiles.ts'
import { setChannelMessageMapDeps, wipeDemoChannelMessageMap } from './channelMessageMap.ts'
import { setConversationFileDeps, wipeDemoConversations, type ConversationFileDeps } from './conversationFiles.ts'
import { setPermissionGrantsDeps, wipeDemoPermissionGrants } from './grantsStore.ts'
import { setMediaItemFileDeps, wipeDemoMediaRecords } from './mediaItemFiles.ts'
import { setPreferencesFileDeps, wipeDemoPreferences } from './preferencesFile.ts'
import { setRagDocumentFilesDeps, wipeDemoRagDocuments } from './ragDocumentFiles.ts'
import { setVisitorFilesDeps, wipeVisitorFiles } from './visitorFiles.ts'
import { setAgentWorkspaceFilesDeps, wipeDemoAgentWorkspace } from './workspaceStateFiles.ts'

export { finishUserDataWrites, holdUserDataWrites, resumeUserDataWrites } from './kit/storeSide.ts'

export function wireUserDataStores(deps: Omit<ConversationFileDeps, 'logger'>): void {
  setConversationFileDeps(deps)
  setAgentSessionFileDeps(deps)
  setAgentWorkspaceFilesDeps(deps)
  setAgentTaskFilesDeps(deps)
  setChannelMessageMapDeps(deps)
  setMediaItemFileDeps(deps)
  setPreferencesFileDeps(deps)
  setRagDocumentFilesDeps(deps)
  setPermissionGrantsDeps(deps)
  setVisitorFilesDeps(deps)
}

const demoWipes = {
  'demo conversations': wipeDemoConversations,
  'demo agent sessions': wipeDemoAgentSessions,
  'demo agent workspace': wipeDemoAgentWorkspace,
  'demo agent tasks': wipeDemoAgentTasks,
  'demo channel messages': wipeDemoChannelMessageMap,
  'demo media records': wipeDemoMediaRecords,
  'demo preferences': wipeDemoPreferences,
  'demo permission grants': wipeDemoPermissionGrants,
  'demo rag documents': wipeDemoRagDocuments,
  "visitors' pictures and sounds": wipeVisitorFiles,
}

/** The teardown's steps, in their order. Given a cause, a wipe also refuses what the window still writes afterwards. */
export const demoWipeSteps: ShutdownStep[] = Object.entries(demoWipes).map(([name, run]) => ({ name, run }))

/** Before the document loads, and for each new visitor. A run that crashed may have left its data behind. */
export async function wipeDemoStores(): Promise<void> {
  await Promise.all(Object.values(demoWipes).map((wipe) => wipe()))
}
