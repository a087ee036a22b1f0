/** Running agents: their turns, the files in their workspaces, and the tools that only the window can run. */
import { AgentModeTurnConfigSchema } from '../../common/types/agent.ts'
import type { AgentMediaFileAction, AgentMediaFileRef } from '../../common/types/media.ts'
import type { IpcMutationResult } from '../../common/types/rows.ts'
import type { agentModeRows } from '../../common/types/rows/agentMode.ts'
import type { Agents } from '../agent/agents.ts'
import { answered, demand, mutation, okWith, parseArgument } from '../kernel/wire/answers.ts'
import { ipcErrorText, ipcFail, type InvokeHandlers, type SendHandlers } from '../kernel/wire/ipc.ts'
import type { Log } from '../observability/log.ts'
import type { UserData } from '../persist/userData.ts'

export interface AgentModeDeps
  extends
    Pick<
      Agents,
      | 'startAgentTurn'
      | 'cancelAgentTurn'
      | 'resetAgentSession'
      | 'deleteAgentSession'
      | 'importAttachment'
      | 'listAgentCapabilities'
      | 'submitAgentToolResult'
    >,
    Pick<UserData['agentSessions'], 'deleteAgentSessionRecord'>,
    Pick<UserData['channelMessages'], 'forgetSessionMessages'> {
  /** False while Shared Use forbids it; an agent turn is tool calling throughout. */
  toolCallingAllowed(): boolean
  /**
   * The function that createMediaFileActions returns, not the maker itself; the type follows that
   * signature.
   */
  mediaFileAction: ReturnType<Agents['createMediaFileActions']>
  openWorkspaceFolder(dir: string): Promise<void>
  warn: Log['warn']
}

/**
 * The type of an action means nothing for a value that arrives from the window at run time, so the
 * row checks against this list: "open" passes, "delete" would not.
 */
const FILE_ACTIONS: readonly AgentMediaFileAction[] = ['open', 'reveal', 'drag', 'saveAs']

export function buildAgentModeRegistry(deps: AgentModeDeps): InvokeHandlers<typeof agentModeRows> {
  return {
    'agentMode:startTurn': (_context, turnId, prompt, config) =>
      answered(() => {
        // Asked anew at each start, and before the config is parsed, so a change of mode counts
        // from the next turn on.
        demand(deps.toolCallingAllowed(), 'Agent presets are not available in this mode')
        return deps.startAgentTurn(turnId, prompt, parseArgument(AgentModeTurnConfigSchema, config))
      }),
    'agentMode:cancel': (_context, sessionId, turnId) => {
      // Without a usable session id there is nothing to cancel, and the row returns quietly
      // instead of failing.
      if (typeof sessionId !== 'string') return
      // A turn id that is no string is dropped, and the call then names the session alone.
      deps.cancelAgentTurn(sessionId, typeof turnId === 'string' ? turnId : undefined)
    },
    'agentMode:resetSession': () => deps.resetAgentSession(),
    'agentMode:deleteSession': (_context, sessionId) => deleteSession(deps, sessionId),
    'agentMode:importAttachment': (_context, workspaceDir, name, source) =>
      okWith(async () => ({ path: await deps.importAttachment(workspaceDir, name, source) })),
    'agentMode:mediaFileAction': (context, ref, action) =>
      answered(() => {
        // The shape of the reference is checked first, then the action; both must hold before any
        // file is touched.
        demand(isMediaFileRef(ref) && FILE_ACTIONS.includes(action), 'invalid media file request')
        return deps.mediaFileAction(ref, action, context.sender)
      }),
    'agentMode:openWorkspaceFolder': (_context, dir) =>
      mutation(() => {
        // The type is tested before the value, so undefined and the empty string are both refused
        // here.
        demand(typeof dir === 'string' && dir !== '', 'invalid folder')
        return deps.openWorkspaceFolder(dir)
      }),
    'agentMode:listCapabilities': (_context, options) => deps.listAgentCapabilities(options ?? {}),
    'agentMode:toolResult': (_context, requestId, result, error) =>
      deps.submitAgentToolResult(requestId, result, error),
  }
}

/** Both halves are tried; the channel messages keep their owner unless both succeed. */
async function deleteSession(deps: AgentModeDeps, sessionId: string): Promise<IpcMutationResult> {
  // Both results are looked at only after both calls, so a record that answers without success
  // doesn't keep the runtime's half from being deleted. If neither succeeds, the caller gets the
  // record's answer. Something thrown becomes a failed answer too, and in each of these cases the
  // function returns before the messages are forgotten.
  try {
    demand(typeof sessionId === 'string', 'session id must be a string')
    const record = await deps.deleteAgentSessionRecord(sessionId)
    const runtime = await deps.deleteAgentSession(sessionId)
    if (!record.success) return record
    if (!runtime.success) return runtime
  } catch (error) {
    return ipcFail(error)
  }
  // By now the session is gone, so a failure here is only logged and the answer stays a success;
  // reporting it as failed would tell the window that the session still exists.
  try {
    await deps.forgetSessionMessages(sessionId)
  } catch (error) {
    const reason = ipcErrorText(error)
    deps.warn(`channel messages of deleted session ${sessionId} not forgotten: ${reason}`, 'agent-mode')
  }
  return { success: true }
}

/**
 * A missing reference gives false through the optional chaining. The workspace path may be left
 * out, but null in its place is refused: { sessionId: 's', appCopy: 'a' } passes, and the same
 * with workspacePath: null does not.
 */
function isMediaFileRef(ref: AgentMediaFileRef | undefined): boolean {
  return (
    typeof ref?.sessionId === 'string' &&
    typeof ref.appCopy === 'string' &&
    (ref.workspacePath === undefined || typeof ref.workspacePath === 'string')
  )
}

/**
 * Kept apart from the registry above because send rows give the window no answer.
 */
export function buildAgentModeSendRegistry(deps: {
  setVerboseLogging(enabled: boolean): void
}): SendHandlers<typeof agentModeRows> {
  return { setVerboseAgentLogging: (_context, enabled) => deps.setVerboseLogging(enabled) }
}
