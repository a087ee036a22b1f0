/** What the agent view keeps: its sessions, the last workspaces and the Tasks. Running agents: agentMode.ts. */
import {
  AgentSessionRecordSchema,
  LegacyAgentSessionStateSchema,
  type AgentSessionBootstrap,
  type AgentSessionRecordWire,
  type AgentTask,
  type AgentWorkspaceState,
  type LegacyAgentSessionState,
} from '../../common/types/agent.ts'
import type { agentStoresRows } from '../../common/types/rows/agentStores.ts'
import { demand, mutation, okWith, parseArgument, wholeStore } from '../kernel/wire/answers.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'

export interface AgentStoresDeps {
  bootstrapAgentSessions(from?: number): Promise<AgentSessionBootstrap>
  migrateLegacyAgentSessions(legacy: LegacyAgentSessionState): Promise<AgentSessionBootstrap>
  saveAgentSession(record: AgentSessionRecordWire): Promise<void>
  saveAgentSessionActiveId(id: string | null): Promise<void>
  /** null: never written. Throws when the file can't be read. */
  readAgentWorkspaceState(): Promise<AgentWorkspaceState | null>
  migrateAgentWorkspaceState(payload: unknown): Promise<boolean>
  writeAgentWorkspaceState(payload: unknown): Promise<void>
  readAgentTasks(): Promise<AgentTask[]>
  saveAgentTask(payload: unknown): Promise<void>
  deleteAgentTask(id: unknown): Promise<void>
}

export function buildAgentStoresRegistry(deps: AgentStoresDeps): InvokeHandlers<typeof agentStoresRows> {
  return {
    'agentMode:bootstrapSessions': (_context, from) =>
      wholeStore(() => deps.bootstrapAgentSessions(typeof from === 'number' ? from : 0)),
    'agentMode:migrateSessions': (_context, legacy) =>
      wholeStore(async () => deps.migrateLegacyAgentSessions(parseArgument(LegacyAgentSessionStateSchema, legacy))),
    'agentMode:saveSession': (_context, record) =>
      mutation(() => deps.saveAgentSession(parseArgument(AgentSessionRecordSchema, record))),
    'agentMode:saveActiveSessionId': (_context, id) =>
      mutation(() => {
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
