/** The agent view's turns and tools. A running turn streams on the kernel event stream, not here. */
import type {
  AgentCapabilityInfo,
  AgentCapabilityListingOptions,
  AgentModeTurnConfig,
  AgentToolExecuteRequest,
} from '../agent.ts'
import type { AgentMediaFileAction, AgentMediaFileRef } from '../media.ts'
import { invoke, push, send, withOptions, type IpcMutationResult, type IpcOkWith, type IpcRow } from '../rows.ts'

export const agentModeRows = {
  /** Answers when the turn has ended, or at once when it is refused. */
  'agentMode:startTurn': invoke<[turnId: string, prompt: string, config: AgentModeTurnConfig], IpcMutationResult>(),
  /** With `turnId`, only if that is the session's open turn. */
  'agentMode:cancel': invoke<[sessionId: string, turnId?: string], void>(),
  'agentMode:resetSession': invoke<[], void>(),

  'agentMode:deleteSession': invoke<[sessionId: string], IpcMutationResult>(),

  /** From the path of a file on this computer, or its bytes. `path` of the copy is relative to the workspace, with "/". */
  'agentMode:importAttachment': invoke<
    [workspaceDir: string, name: string, source: string | Uint8Array],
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
  setVerboseAgentLogging: send<[enabled: boolean]>(),
} satisfies Record<string, IpcRow>
