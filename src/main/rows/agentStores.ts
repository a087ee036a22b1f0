/** What the agent view keeps: its sessions, the last workspaces and the Tasks. Running agents: agentMode.ts. */
import { AgentSessionRecordSchema, LegacyAgentSessionStateSchema } from '../../common/types/agent.ts'
import type { agentStoresRows } from '../../common/types/rows/agentStores.ts'
import { demand, mutation, okWith, parseArgument, wholeStore } from '../kernel/wire/answers.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { UserData } from '../persist/userData.ts'

/**
 * The three stores are merged into one flat object, so their method names must stay distinct.
 */
type AgentStores = UserData['agentSessions'] & UserData['agentWorkspace'] & UserData['agentTasks']

/**
 * Reads that name their result go through okWith, plain writes through mutation, and the two rows
 * that open or migrate the sessions through wholeStore. Arguments are parsed inside the callbacks,
 * so that a malformed one fails within the wrapper and not in the bare handler. A starting point
 * that is no number counts as none given: "5" becomes undefined.
 */
export function buildAgentStoresRegistry(deps: AgentStores): InvokeHandlers<typeof agentStoresRows> {
  return {
    'agentMode:bootstrapSessions': (_context, from) =>
      wholeStore(() => deps.bootstrapAgentSessions(typeof from === 'number' ? from : undefined)),
    'agentMode:readSessionMessages': (_context, id) =>
      okWith(async () => ({ messages: await deps.readAgentSessionMessages(id) })),
    'agentMode:migrateSessions': (_context, legacy) =>
      wholeStore(async () => deps.migrateLegacyAgentSessions(parseArgument(LegacyAgentSessionStateSchema, legacy))),
    'agentMode:saveSession': (_context, record) =>
      mutation(() => deps.saveAgentSession(parseArgument(AgentSessionRecordSchema, record))),
    'agentMode:saveActiveSessionId': (_context, id) =>
      mutation(() => {
        // Null is a valid value of its own and is stored like an id, while undefined is refused.
        // The check stands before the save, so a refused value leaves the stored id as it was.
        demand(id === null || typeof id === 'string', 'activeSessionId must be a string or null')
        return deps.saveAgentSessionActiveId(id)
      }),
    'agentMode:readWorkspaceState': () => okWith(async () => ({ section: await deps.readAgentWorkspaceState() })),
    'agentMode:migrateWorkspaceState': (_context, payload) => mutation(() => deps.migrateAgentWorkspaceState(payload)),
    'agentMode:writeWorkspaceState': (_context, value) => mutation(() => deps.writeAgentWorkspaceState(value)),
    'agentMode:readTasks': () => okWith(async () => ({ tasks: await deps.readAgentTasks() })),
    'agentMode:saveTask': (_context, task) => mutation(() => deps.saveAgentTask(task)),
    'agentMode:deleteTask': (_context, id) => mutation(() => deps.deleteAgentTask(id)),
  }
}
