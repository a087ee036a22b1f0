/**
 * Session records are files of the main process; this writes them through. The window's copy keeps a change whatever comes
 * back, and the next save of that session writes it again.
 */
import { watch } from 'vue'
import type { AgentSessionRecord } from '../../../lib/agents/sessionRecord.ts'
import { makeForwardPersist } from '../../preferences/forwardPersist.ts'
import type { SessionState } from './state.ts'

export type SessionFiles = ReturnType<typeof setUpSessionFiles>

export function setUpSessionFiles({ sessions, openSessionId, sessionsHydrated }: SessionState) {
  const persist = makeForwardPersist({
    code: 'agent-sessions/persist-failed',
    technicalMessage: 'saving an agent session file failed',
  })

  function rewriteSession(record: AgentSessionRecord): void {
    sessions.value = { ...sessions.value, [record.id]: record }
    if (sessionsHydrated.value)
      persist(() => hostApi.agentMode.saveSession({ ...record, messages: [...record.messages] }))
  }

  /** Only a session that is stored has anything to change there. */
  function changeRecord(id: string, fields: Partial<AgentSessionRecord>): void {
    const record = sessions.value[id]
    if (record) rewriteSession({ ...record, ...fields })
  }

  /** The one that a restart opens again; a draft can't be. */
  watch(
    () => (sessions.value[openSessionId.value] ? openSessionId.value : null),
    (id) => {
      if (sessionsHydrated.value) persist(() => hostApi.agentMode.saveActiveSessionId(id))
    },
    { flush: 'sync' },
  )

  return { rewriteSession, changeRecord }
}
