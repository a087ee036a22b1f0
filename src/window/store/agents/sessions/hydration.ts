/**
 * Reads what agent mode has stored: the sessions from their files, the last folders from theirs. An older version kept both
 * in the browser's storage; that is uploaded once, and stays there until the upload has worked.
 */
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import type { AgentSessionBootstrap, AgentSessionRecordWire } from '../../../../common/types/agent.ts'
import type { IpcStatusError } from '../../../../common/types/rows.ts'
import {
  applySessionPresetNames,
  withCapabilitiesInSettings,
  type AgentSessionRecord,
} from '../../../lib/agents/sessionRecord.ts'
import { makeFileBackedPreference } from '../../preferences/fileBackedPreference.ts'
import { reportPersistFailure } from '../../preferences/forwardPersist.ts'
import { captureLegacyFields } from '../../preferences/legacyFields.ts'
import type { SessionState } from './state.ts'

export const STORAGE_KEY = 'agentMode'

type Answer = AgentSessionBootstrap | IpcStatusError

/** Call it while the store is set up: it takes the old fields before anybody writes. */
export function setUpHydration({ sessions, openSessionId, workspaceDir, lastWorkspaceByKind }: SessionState) {
  const legacySessions = captureLegacyFields(STORAGE_KEY, ['sessions', 'activeSessionId'], true)
  const workspaces = makeFileBackedPreference({
    section: 'agentWorkspace',
    refs: { workspaceDir, lastWorkspaceByKind },
    legacyKey: STORAGE_KEY,
    legacySlim: true,
    errorScope: 'agent-workspace',
    api: {
      async read() {
        const answer = await hostApi.agentMode.readWorkspaceState()
        if (!answer.success) return answer
        return { success: true, sections: answer.section ? { agentWorkspace: answer.section } : {} }
      },
      migrate: (_, payload) => hostApi.agentMode.migrateWorkspaceState(payload),
      write: (_, value) => hostApi.agentMode.writeWorkspaceState(value),
    },
  })

  /** With the portions after the first. */
  async function whole(first: Promise<Answer>): Promise<Answer> {
    let answer = await first
    const sessions: AgentSessionRecordWire[] = []
    while (answer.status === 'ok') {
      sessions.push(...answer.sessions)
      if (answer.next === undefined) return { ...answer, sessions }
      answer = await hostApi.agentMode.bootstrapSessions(answer.next)
    }
    return answer
  }

  async function readSessions(): Promise<Answer> {
    const answer = await whole(hostApi.agentMode.bootstrapSessions(0))
    const isEmpty = answer.status === 'empty' || (answer.status === 'ok' && answer.sessions.length === 0)
    const legacy = legacySessions.read()
    const hasLegacy = Object.keys((legacy?.sessions as object | undefined) ?? {}).length > 0
    // An empty list doesn't mean that the upload was made: the one before it may have failed.
    const latest = isEmpty && hasLegacy ? await whole(hostApi.agentMode.migrateSessions(legacy)) : answer
    if (latest.status !== 'error') legacySessions.forget()
    return latest
  }

  /** Never fails: without an answer the list is empty, and the application works on. */
  async function hydrateSessions(): Promise<void> {
    try {
      const answer = await readSessions()
      if (answer.status === 'error') throw new Error(answer.error)
      if (answer.status === 'empty') return
      // What the files hold as messages is what this window has saved there.
      const records = answer.sessions as AgentSessionRecord[]
      const named = await namePresets(Object.fromEntries(records.map((record) => [record.id, record])))
      sessions.value = Object.fromEntries(
        Object.entries(named).map(([id, record]) => [id, withCapabilitiesInSettings(record)]),
      )
      if (answer.activeSessionId && sessions.value[answer.activeSessionId]) openSessionId.value = answer.activeSessionId
    } catch (error) {
      reportPersistFailure(error, {
        code: 'agent-sessions/bootstrap-failed',
        technicalMessage: `the agent sessions could not be read; the list is empty: ${extractMessage(error)}`,
      })
    }
  }

  return { hydrateSessions, hydrateWorkspaces: workspaces.init }
}

/** Sessions from before there were presets are told apart by their folder, which takes the library of games. */
async function namePresets(sessions: Record<string, AgentSessionRecord>) {
  const isNamed = Object.values(sessions).every(({ presetName }) => presetName !== undefined)
  const games = isNamed ? [] : await hostApi.games.list().catch(() => [])
  return applySessionPresetNames(sessions, new Set(games.map(({ dir }) => dir)))
}
