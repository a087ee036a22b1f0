/**
 * The agent view: turns, sessions, workspaces and Tasks. A running turn streams on the kernel event stream, not here.
 */
import type {
  AgentCapabilityInfo,
  AgentCapabilityListingOptions,
  AgentModeTurnConfig,
  AgentSessionBootstrap,
  AgentSessionRecordWire,
  AgentTask,
  AgentToolExecuteRequest,
  AgentWorkspaceState,
} from '../agent.ts'
import type { AgentMediaFileAction, AgentMediaFileRef } from '../media.ts'
import {
  invoke,
  push,
  withOptions,
  type IpcMutationResult,
  type IpcOkWith,
  type IpcRow,
  type IpcStatusError,
} from '../rows.ts'

export const agentChannels = {
  /** Answers when the turn has ended, or at once when it is refused. */
  'agentMode:startTurn': invoke<[turnId: string, prompt: string, config: AgentModeTurnConfig], IpcMutationResult>(),
  /** With `turnId`, only if that is the session's open turn. */
  'agentMode:cancel': invoke<[sessionId: string, turnId?: string], void>(),
  'agentMode:resetSession': invoke<[], void>(),

  'agentMode:deleteSession': invoke<[sessionId: string], IpcMutationResult>(),
  'agentMode:bootstrapSessions': invoke<[from?: number], AgentSessionBootstrap | IpcStatusError>(),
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

  /** `path` of the copy is relative to the workspace, with "/". */
  'agentMode:importAttachment': invoke<
    [workspaceDir: string, name: string, bytes: Uint8Array],
    IpcOkWith<{ path: string }>
  >(),
  'agentMode:mediaFileAction': invoke<[ref: AgentMediaFileRef, action: AgentMediaFileAction], IpcMutationResult>(),
  'agentMode:openWorkspaceFolder': invoke<[dir: string], IpcMutationResult>(),
  'agentMode:listCapabilities': invoke<[options: AgentCapabilityListingOptions], AgentCapabilityInfo[]>(),

  'agentMode:executeTool': push<AgentToolExecuteRequest>(),
  /** With `error` the tool call fails with that text. */
  'agentMode:toolResult': withOptions(invoke<[requestId: string, result: unknown, error?: string], void>(), {
    member: 'submitToolResult',
  }),
} satisfies Record<string, IpcRow>
