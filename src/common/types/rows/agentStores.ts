/** The agent view's stored sessions, workspaces and Tasks, of which the main process is the one writer. */
import type { AgentSessionBootstrap, AgentSessionRecordWire, AgentTask, AgentWorkspaceState } from '../agent.ts'
import { invoke, type IpcMutationResult, type IpcOkWith, type IpcRow, type IpcStatusError } from '../rows.ts'

export const agentStoresRows = {
  /** All of them; with a position only a portion from there on. Only the open one has all its messages. */
  'agentMode:bootstrapSessions': invoke<[from?: number], AgentSessionBootstrap | IpcStatusError>(),
  'agentMode:readSessionMessages': invoke<[id: string], IpcOkWith<{ messages: unknown[] }>>(),
  'agentMode:migrateSessions': invoke<[legacy: unknown], AgentSessionBootstrap | IpcStatusError>(),
  'agentMode:saveSession': invoke<[record: AgentSessionRecordWire], IpcMutationResult>(),
  'agentMode:saveActiveSessionId': invoke<[id: string | null], IpcMutationResult>(),

  /** null: never written. Only then may the window upload its old pointers. */
  'agentMode:readWorkspaceState': invoke<[], IpcOkWith<{ section: AgentWorkspaceState | null }>>(),
  'agentMode:migrateWorkspaceState': invoke<[payload: unknown], IpcMutationResult>(),
  'agentMode:writeWorkspaceState': invoke<[value: unknown], IpcMutationResult>(),

  'agentMode:readTasks': invoke<[], IpcOkWith<{ tasks: AgentTask[] }>>(),
  'agentMode:saveTask': invoke<[task: AgentTask], IpcMutationResult>(),
  'agentMode:deleteTask': invoke<[id: string], IpcMutationResult>(),
} satisfies Record<string, IpcRow>
