/**
 * Where the user's data lies. The base folder follows from the environment at every call, and nothing is created here.
 * Stores that a Shared Use run keeps apart have a second place beside the first.
 */
import { join } from 'node:path'

let fallbackFolder = () => join(process.cwd(), 'service', 'static')

/** Names the folder for user data on a machine whose environment names no home. */
export function setUserDataFallback(folder: () => string): void {
  fallbackFolder = folder
}

function getBaseFolder(): string {
  const { USERPROFILE, HOME } = process.env
  if (USERPROFILE) return join(USERPROFILE, 'Documents', 'Zembrix')
  return HOME ? join(HOME, 'Zembrix') : fallbackFolder()
}

function place(...segments: string[]): () => string {
  return () => join(getBaseFolder(), ...segments)
}

export const getConversationsDir = place('conversations')
export const getConversationsDemoDir = place('conversations-demo')
export const getConversationOutlinesDir = place('conversation-outlines')
export const getAgentSessionsDir = place('agent-sessions')
export const getAgentSessionsDemoDir = place('agent-sessions-demo')
export const getAgentWorkspaceFile = place('agent-workspace.json')
export const getAgentWorkspaceDemoFile = place('agent-workspace-demo.json')
export const getAgentTasksFile = place('agent-tasks.json')
export const getAgentTasksDemoFile = place('agent-tasks-demo.json')
export const getMediaDir = place('media')
/** In the media folder: documents that came from a phone. */
export const SENT_DOCUMENTS = 'rag-documents'
export const getMediaRecordsDir = place('media', 'records')
export const getMediaRecordsDemoDir = place('media', 'records-demo')
export const getPreferencesFile = place('preferences.json')
export const getPreferencesDemoFile = place('preferences-demo.json')
export const getRagDocumentsFile = place('rag', 'documents.json')
export const getRagDocumentsDemoFile = place('rag', 'documents-demo.json')
export const getPermissionGrantsFile = place('permission-grants.json')
export const getPermissionGrantsDemoFile = place('permission-grants-demo.json')
export const getChannelMessageMapFile = place('channel-message-map.json')
export const getChannelMessageMapDemoFile = place('channel-message-map-demo.json')
export const getAudioDir = place('audio')
export const getVisitorFilesList = place('visitor-files.txt')
export const getGamesDir = place('games')
