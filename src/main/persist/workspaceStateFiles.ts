/**
 * The agent view's last-used workspace folders. An unreadable file counts as owned, not as absent: reading and the
 * one-time upload fail on it, and only the next write takes its place.
 */
import { z } from 'zod'
import { AgentWorkspaceStateSchema, type AgentWorkspaceState } from '../../common/types/agent.ts'
import { assertReadable, makeJsonDocument } from './kit/jsonDocument.ts'
import { makeStoreSide, type StoreDeps } from './kit/storeSide.ts'
import { getAgentWorkspaceDemoFile, getAgentWorkspaceFile } from './userDataPaths.ts'

/**
 * Shared by reading, the upload and the document's own message, so that all begin with the same
 * words.
 */
const UNREADABLE = 'agent workspace file unreadable'

/**
 * The version lies beside the state's own fields, not around them. As it is a literal, a file with
 * schemaVersion 2 fails validation like a damaged one.
 */
const AgentWorkspaceFileSchema = z.object({ schemaVersion: z.literal(1), ...AgentWorkspaceStateSchema.shape })
type AgentWorkspaceFile = z.infer<typeof AgentWorkspaceFileSchema>

export function createWorkspaceStateFiles(deps: StoreDeps) {
  const side = makeStoreSide(deps, {
    logSource: 'agent-workspace',
    getPath: getAgentWorkspaceFile,
    getDemoPath: getAgentWorkspaceDemoFile,
    wipeFailed: 'demo agent workspace wipe failed',
  })
  const workspaceFile = makeJsonDocument({
    side,
    schema: AgentWorkspaceFileSchema,
    unreadable: `${UNREADABLE}; not treated as absent`,
  })

  async function readAgentWorkspaceState(): Promise<AgentWorkspaceState | null> {
    const found = await workspaceFile.read()
    // Throws for an unreadable file, so below this line it is either missing or a valid document.
    assertReadable(found, UNREADABLE)
    if (found.status === 'missing') return null
    // The version belongs to the file alone; callers get the bare state.
    const { schemaVersion: _, ...state } = found.document
    return state
  }

  async function writeAgentWorkspaceState(payload: unknown): Promise<void> {
    // Parsed before the document is touched: a bad payload rejects and leaves the file as it was.
    const state = parseState(payload)
    await workspaceFile.write(() => state)
  }

  /** Answers whether it wrote: a file that is there stays as it is. */
  async function migrateAgentWorkspaceState(payload: unknown): Promise<boolean> {
    const state = parseState(payload)
    // The choice is made inside the change, from what it finds there: the first upload into an
    // empty folder answers true, a second one false, without a write.
    return workspaceFile.change((found) => {
      assertReadable(found, UNREADABLE)
      return found.status === 'missing' ? { write: state, result: true } : { result: false }
    })
  }

  return {
    readAgentWorkspaceState,
    writeAgentWorkspaceState,
    migrateAgentWorkspaceState,
    wipeDemo: side.wipeDemo,
  }
}

/**
 * Returns the parsed data, not the payload, so unknown keys never reach the disk: { workspaceDir:
 * '', lastWorkspaceByKind: {}, wrong: true } loses "wrong" and gains schemaVersion 1.
 */
function parseState(payload: unknown): AgentWorkspaceFile {
  const state = AgentWorkspaceStateSchema.safeParse(payload)
  if (state.success) return { schemaVersion: 1, ...state.data }
  throw new Error('invalid agent workspace state: expected { workspaceDir: string, lastWorkspaceByKind: {...} }')
}
