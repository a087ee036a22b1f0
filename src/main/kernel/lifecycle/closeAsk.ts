/**
 * Asks the window whether the application may close, in the window's own dialog. The dialog is lost when the page
 * reloads; the new page announces itself and is asked again, under the same id.
 */
import { randomUUID } from 'node:crypto'
import type {
  CloseAnswer,
  CloseAnswerPayload,
  CloseChoice,
  CloseQuestion,
  InFlightWorkItem,
} from '../../../common/types/lifecycle.ts'
import type { ShellWindow } from '../../../shell/types.ts'
import { typedSend } from '../wire/ipc.ts'

interface OpenQuestion {
  requestId: string
  question: CloseQuestion
  settle(answer: CloseAnswer): void
}

const CHOICES: Record<CloseChoice, true> = { keep: true, minimize: true, quit: true }

export type CloseAsk = ReturnType<typeof createCloseAsk>

/** `setRendererWork` forgets what a page reported that is gone: it would make every later close a question. */
export function createCloseAsk(setRendererWork: (work: InFlightWorkItem[]) => void) {
  let window: ShellWindow | undefined
  let crashed = false
  let open: OpenQuestion | undefined

  /** Called for every window that is created. */
  function attachWindow(created: ShellWindow) {
    window = created
    crashed = false
    created.on('pageDestroyed', () => setRendererWork([]))
    created.on('loaded', () => {
      crashed = false
    })
    created.on('crashed', () => {
      crashed = true
      open?.settle('no-window')
    })
    created.on('closed', () => open?.settle('no-window'))
  }

  async function ask(question: CloseQuestion): Promise<CloseAnswer> {
    if (!window || window.destroyed || crashed) return 'no-window'
    const { promise, resolve: settle } = Promise.withResolvers<CloseAnswer>()
    open = { requestId: randomUUID(), question, settle }
    try {
      // A window that can't come to the front still shows the question.
      window.focus().catch(() => {})
      typedSend(window, 'lifecycle:askClose', { ...question, requestId: open.requestId })
      return await promise
    } finally {
      open = undefined
    }
  }

  /** Replaces the list of the open question. */
  function refresh(question: CloseQuestion) {
    if (!open || !window || window.destroyed) return
    open.question = question
    typedSend(window, 'lifecycle:closeQuestionChanged', { ...question, requestId: open.requestId })
  }

  /** While the question is open, the window starts no Scheduled Run. */
  function holdSchedules(held: boolean) {
    if (window && !window.destroyed) typedSend(window, 'lifecycle:holdSchedules', held)
  }

  return {
    attachWindow,
    ask,
    refresh,
    holdSchedules,

    minimizeWindow() {
      // A window that can't be minimised stays as it is.
      if (window && !window.destroyed) window.minimize().catch(() => {})
    },

    handleCloseAnswer(payload: CloseAnswerPayload) {
      if (open && payload?.requestId === open.requestId && Object.hasOwn(CHOICES, payload.answer))
        open.settle(payload.answer)
    },

    handleCloseBridgeReady(sender: ShellWindow) {
      if (!open || sender.id !== window?.id) return
      holdSchedules(true)
      typedSend(sender, 'lifecycle:askClose', { ...open.question, requestId: open.requestId })
    },
  }
}
