/**
 * Agents on the Home Agent's channels. The main process notifies there, also while the window is hidden, so it is told whatever
 * only the window knows; and who answers from afar reaches the session.
 */
import { computed, watch } from 'vue'
import type { NotificationConfig } from '../../../common/types/homeAgent.ts'
import type { AnswerSendResult, AnswerSessions } from '../../lib/channels/answerSessions.ts'
import { t } from '../../lib/texts.ts'
import type { LaterStores } from '../../parts/laterStores.ts'
import { whenThere } from '../../parts/loadParts.ts'
import { useAgentMode } from './agentMode.ts'
import { useAgentTasks } from './agentTasks.ts'

/** So long an answer waits for the turn's place in the queue. */
const ADMISSION_WAIT_MS = 3000

/** For as long as the window lives. Until the Home Agent is there, the main process keeps what it knows. */
export async function tellNotifier(): Promise<void> {
  const homeAgent = await whenThere('homeAgent')
  const config = computed(() => notificationConfig(homeAgent))
  watch(
    () => JSON.stringify(config.value),
    () => hostApi.notifications.setConfig(config.value),
    { immediate: true },
  )
}

function notificationConfig({ notificationRoute, autoNotify }: LaterStores['homeAgent']): NotificationConfig {
  const agent = useAgentMode()
  return {
    ...notificationRoute,
    autoNotify,
    sessionInView: agent.sessionInView ?? null,
    realShellSessions: Object.values(agent.sessions)
      .filter(({ workspaceDir }) => agent.isUnsandboxed(workspaceDir))
      .map(({ id }) => id),
    templates: {
      header: t('AGENT_NOTIFY_HEADER'),
      paused: t('AGENT_NOTIFY_PAUSED'),
      pauseReason: t('AGENT_NOTIFY_PAUSE_REASON'),
      pauseKinds: {
        download: t('AGENT_NOTIFY_PAUSE_DOWNLOAD'),
        'vram-warning': t('AGENT_NOTIFY_PAUSE_VRAM_WARNING'),
        confirmation: t('AGENT_NOTIFY_PAUSE_CONFIRMATION'),
        question: t('AGENT_NOTIFY_PAUSE_QUESTION'),
      },
      failed: t('AGENT_NOTIFY_FAILED'),
      sessionLabel: t('AGENT_NOTIFY_SESSION_LABEL'),
      taskLabel: t('AGENT_NOTIFY_TASK_LABEL'),
      untitled: t('AGENT_NOTIFY_UNTITLED'),
      answerButton: t('AGENT_NOTIFY_ANSWER_BUTTON'),
      answerOnComputer: t('AGENT_NOTIFY_ANSWER_ON_COMPUTER'),
      answerInThread: t('AGENT_NOTIFY_ANSWER_IN_THREAD'),
      answerByReply: t('AGENT_NOTIFY_ANSWER_BY_REPLY'),
    },
  }
}

export function createAnswerSessions(): AnswerSessions {
  const agent = useAgentMode()
  return {
    lookup: (kind, reference) => hostApi.notifications.lookupMessage(kind, reference),
    label: useAgentTasks().sessionLabel,
    usesRealShell(id) {
      const session = agent.sessions[id]
      return session !== undefined && agent.isUnsandboxed(session.workspaceDir)
    },
    async send(id, text, answer): Promise<AnswerSendResult> {
      const sent = await agent.sendToSession(id, text, { useStoredSettings: true, answer })
      if (!sent.ok) return { ok: false, reason: sent.reason, message: sent.message }
      return { ok: true, queuePosition: await admission(id) }
    },
    pause(id) {
      const reason = agent.sessionTurns[id]?.pauseReason
      if (!reason) return null
      return reason.kind === 'download' ? 'download' : 'desktop'
    },
    held: (id, answer) => agent.setHeldAnswer(id, answer ?? undefined),
    onTurnEnd: agent.onHeldAnswerSettled,
  }
}

/** Its place in the queue; null once it runs, and when nobody decides. */
function admission(sessionId: string): Promise<number | null> {
  const agent = useAgentMode()
  const { promise, resolve } = Promise.withResolvers<number | null>()
  const timeout = setTimeout(() => resolve(null), ADMISSION_WAIT_MS)
  const stop = watch(
    () => agent.sessionTurns[sessionId],
    (turn) => {
      if (!turn || (turn.state === 'queued' && turn.queuePosition == null)) return
      resolve(turn.state === 'queued' ? (turn.queuePosition ?? null) : null)
    },
    { immediate: true },
  )
  return promise.finally(() => {
    clearTimeout(timeout)
    stop()
  })
}
