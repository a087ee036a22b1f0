/**
 * Session records are files of the main process; this writes them through. The window's copy keeps a change whatever comes
 * back, and the next save of that session writes it again.
 */
import { onScopeDispose, watch } from 'vue'
import { outlineOf } from '../../../../common/lib/chat/transcriptOutline.ts'
import type { ZmbxUiMessage } from '../../../../common/types/message.ts'
import type { IpcMutationResult } from '../../../../common/types/rows.ts'
import type { AgentSessionRecord } from '../../../lib/agents/sessionRecord.ts'
import { answerOf } from '../../../lib/answers.ts'
import { readTranscript } from '../../chat/conversations.ts'
import { makeForwardPersist } from '../../preferences/forwardPersist.ts'
import type { SessionState } from './state.ts'

export type SessionFiles = ReturnType<typeof setUpSessionFiles>

/** Each write sends the whole session, which can be megabytes: typing must not wait for that. */
const TYPING_PAUSE_MS = 500

/** `isInUse`: somebody looks at the session, or it works. */
export function setUpSessionFiles(
  { sessions, openSessionId, sessionsHydrated }: SessionState,
  isInUse: (id: string) => boolean,
) {
  const persist = makeForwardPersist({
    code: 'agent-sessions/persist-failed',
    technicalMessage: 'saving an agent session file failed',
  })

  /** Sessions whose newest change isn't in their file yet. */
  const unwritten = new Set<string>()
  /** Records that are on the disk as they are. */
  const stored = new WeakSet<AgentSessionRecord>()
  let pause: ReturnType<typeof setTimeout> | undefined
  /** A write would bring these back. */
  const beingDeleted = new Set<string>()

  async function write(record: AgentSessionRecord): Promise<IpcMutationResult> {
    const answer = await hostApi.agentMode.saveSession({ ...record, messages: [...record.messages] })
    if (answer.success) stored.add(record)
    fold(record.id)
    return answer
  }

  /**
   * Schedules go on for months, and all that their tools have read would stay in the page. Not at once: whoever has just
   * read the session opens it first.
   */
  function fold(id: string): void {
    setTimeout(() => {
      const record = sessions.value[id]
      if (!record || record.isOutline || !stored.has(record) || isInUse(id)) return
      // What is left of a message is one.
      const messages = outlineOf(record.messages) as ZmbxUiMessage[]
      sessions.value = { ...sessions.value, [id]: { ...record, messages, isOutline: true } }
    })
  }

  function writeNow(): void {
    for (const id of unwritten) {
      const record = sessions.value[id]
      if (record) persist(() => write(record))
    }
    unwritten.clear()
  }
  addEventListener('beforeunload', writeNow)
  onScopeDispose(() => removeEventListener('beforeunload', writeNow))

  function keep(record: AgentSessionRecord): void {
    sessions.value = { ...sessions.value, [record.id]: record }
    if (sessionsHydrated.value && !beingDeleted.has(record.id)) unwritten.add(record.id)
  }

  function rewriteSession(record: AgentSessionRecord): void {
    keep(record)
    writeNow()
  }

  /** Only a session that is stored has anything to change there. */
  function changeRecord(id: string, fields: Partial<AgentSessionRecord>): void {
    const record = sessions.value[id]
    if (record) rewriteSession({ ...record, ...fields })
  }

  /** The same for what is typed, which changes with each letter. */
  function changeRecordSoon(id: string, fields: Partial<AgentSessionRecord>): void {
    const record = sessions.value[id]
    if (!record) return
    keep({ ...record, ...fields })
    clearTimeout(pause)
    pause = setTimeout(writeNow, TYPING_PAUSE_MS)
  }

  /**
   * For whoever opens or continues a session: of most sessions only an outline was read. False when the rest can't be; the
   * user has been told.
   */
  async function readWhole(id: string): Promise<boolean> {
    if (!sessions.value[id]?.isOutline) return true
    const read = await readTranscript(hostApi.agentMode.readSessionMessages(id), 'agent/session-unreadable')
    if (!read) return false
    const record = sessions.value[id]
    if (record?.isOutline) {
      // What the file holds as messages is what this window has saved there.
      const messages = read as ZmbxUiMessage[]
      const whole = { ...record, messages, isOutline: undefined }
      stored.add(whole)
      sessions.value = { ...sessions.value, [id]: whole }
    }
    return true
  }

  /** What can't be deleted stays listed: else it would come back with the next start. */
  async function deleteSession(id: string): Promise<IpcMutationResult> {
    writeNow()
    beingDeleted.add(id)
    const answer = await answerOf(hostApi.agentMode.deleteSession(id))
    beingDeleted.delete(id)
    if (answer.success) {
      const { [id]: _, ...others } = sessions.value
      sessions.value = others
    } else changeRecord(id, {})
    return answer
  }

  /** The one that a restart opens again; a draft can't be. */
  watch(
    () => (sessions.value[openSessionId.value] ? openSessionId.value : null),
    (id) => {
      if (sessionsHydrated.value) persist(() => hostApi.agentMode.saveActiveSessionId(id))
    },
    { flush: 'sync' },
  )

  return { readWhole, fold, rewriteSession, changeRecord, changeRecordSoon, deleteSession }
}
