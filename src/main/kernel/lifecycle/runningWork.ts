/** What the application is working on for the user, seen from outside: how all of it ends, and what ends with a page. */
import { randomUUID } from 'node:crypto'
import { setTimeout as delay } from 'node:timers/promises'
import type { ShellWindow } from '../../../shell/types.ts'
import type { EventBus } from '../events/eventBus.ts'
import type { Orchestrator } from '../orchestrator/orchestrator.ts'
import { WINDOW_REPLACED, type Questions } from '../window/questions.ts'

/** A window that is there stores them in a tenth of that. */
const ANSWERS_STORED_MS = 2000

interface RunningWorkDeps {
  events: Pick<EventBus, 'setKernelEventWindow' | 'getAgentTurns'>
  orchestrator: Pick<Orchestrator, 'during' | 'openArtifactRuns' | 'cancelAllArtifactRuns'>
  chat: {
    openChatTurns(): readonly { conversationKey: string }[]
    cancelConversationTurn(conversationKey: string, isApplicationEnding: boolean): void
    activeMediaAgentRunKeys(): string[]
    cancelMediaAgentRun(runKey: string): void
  }
  questions: Pick<Questions, 'reject' | 'askNextPage'>
  userWaits: { clearRendererWaits(): void }
  closeAsk: { attachWindow(window: ShellWindow): void }
  warn(message: string): void
}

export function createRunningWork(deps: RunningWorkDeps) {
  const { orchestrator, chat, questions, userWaits, closeAsk, warn } = deps

  function cancelMediaRuns(reason: string) {
    orchestrator.cancelAllArtifactRuns(reason)
    // The specialist would go on and ask for more.
    for (const runKey of chat.activeMediaAgentRunKeys()) chat.cancelMediaAgentRun(runKey)
  }

  function endWithWindow() {
    questions.reject(WINDOW_REPLACED)
    userWaits.clearRendererWaits()
    cancelMediaRuns(WINDOW_REPLACED)
  }

  return {
    /** For changes to the programs that run local models: a turn of its own, after those that wait already. */
    async betweenTurns(change: () => Promise<void>, stopped?: AbortSignal) {
      const runId = `change-${randomUUID()}`
      const request = { runId, conversationKey: 'backend-change', needsGpu: false, joinsTurnQueue: true }
      await orchestrator.during(request, stopped, change)
    },

    /** The new window hears what happens. A closed one can't show a run any more. */
    followWindow(window: ShellWindow) {
      deps.events.setKernelEventWindow(window)
      endWithWindow()
      closeAsk.attachWindow(window)
      window.on('pageDestroyed', () => {
        questions.askNextPage()
        userWaits.clearRendererWaits()
      })
      window.on('closed', endWithWindow)
    },

    /** Only the window can store what agents have said until they were ended. */
    async answersStored() {
      const giveUpAt = performance.now() + ANSWERS_STORED_MS
      while (deps.events.getAgentTurns().length > 0 && performance.now() < giveUpAt) await delay(20)
    },

    /** Cancels everything that outlives a page, and waits until its last results are handed to the stores. */
    async endWork(reason: string, { limitMs = 5000, isApplicationEnding = false } = {}) {
      for (const { conversationKey } of chat.openChatTurns()) {
        chat.cancelConversationTurn(conversationKey, isApplicationEnding)
      }
      cancelMediaRuns(reason)
      const giveUpAt = performance.now() + limitMs
      while (chat.openChatTurns().length + orchestrator.openArtifactRuns().length > 0) {
        if (performance.now() > giveUpAt) return warn(`${reason}, but some work did not end`)
        await delay(20)
      }
    },
  }
}
