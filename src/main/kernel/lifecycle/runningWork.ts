/** What the application is working on for the user, seen from outside: how all of it ends, and what ends with a page. */
import { randomUUID } from 'node:crypto'
import { setTimeout as delay } from 'node:timers/promises'
import type { ShellWindow } from '../../../shell/types.ts'
import { setKernelEventWindow } from '../events/eventBus.ts'
import type { TextRequest } from '../orchestrator/textRequests.ts'

export interface RunningWorkCollaborators {
  queue: {
    submitTextRequest(request: TextRequest, signal?: AbortSignal): Promise<void>
    finishTextRequest(runId: string): void
    openArtifactRuns(): readonly unknown[]
    cancelAllArtifactRuns(reason: string): void
  }
  openChatTurns(): readonly { conversationKey: string }[]
  cancelConversationTurn(conversationKey: string): void
  /** Questions that a page was asked: it can't answer any more. */
  rejectQuestions(reason: string): void
  closeAsk: { attachWindow(window: ShellWindow): void }
  warn(message: string): void
}

const WINDOW_REPLACED = 'The app window was replaced'

export function createRunningWork({ queue, closeAsk, warn, ...work }: RunningWorkCollaborators) {
  const settleQuestions = () => work.rejectQuestions(WINDOW_REPLACED)
  const cancelMediaRuns = () => queue.cancelAllArtifactRuns(WINDOW_REPLACED)

  return {
    /** For changes to the programs that run local models: a turn of its own, after those that wait already. */
    async betweenTurns(change: () => Promise<void>, stopped?: AbortSignal) {
      const runId = `change-${randomUUID()}`
      try {
        await queue.submitTextRequest(
          { runId, conversationKey: 'backend-change', needsGpu: false, joinsTurnQueue: true },
          stopped,
        )
        await change()
      } finally {
        queue.finishTextRequest(runId)
      }
    },

    /** The new window hears what happens. A page that is gone can't answer any more, nor can a closed window show a run. */
    followWindow(window: ShellWindow) {
      setKernelEventWindow(window)
      settleQuestions()
      cancelMediaRuns()
      closeAsk.attachWindow(window)
      window.on('pageDestroyed', settleQuestions)
      window.on('closed', cancelMediaRuns)
    },

    /** Cancels everything that outlives a page, and waits until its last results are handed to the stores. */
    async endWork(reason: string, limitMs = 5000) {
      for (const { conversationKey } of work.openChatTurns()) work.cancelConversationTurn(conversationKey)
      queue.cancelAllArtifactRuns(reason)
      const giveUpAt = performance.now() + limitMs
      while (work.openChatTurns().length + queue.openArtifactRuns().length > 0) {
        if (performance.now() > giveUpAt) return warn(`${reason}, but some work did not end`)
        await delay(20)
      }
    },
  }
}
