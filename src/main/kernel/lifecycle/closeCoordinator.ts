/**
 * Where every close ends that the user starts. With nothing in flight the application quits at once; otherwise the user
 * decides, over a list that follows the work while the question is open.
 */
import { isDeepStrictEqual } from 'node:util'
import type { CloseAnswer, CloseOutcome, CloseQuestion, InFlightWorkItem } from '../../../common/types/lifecycle.ts'
import type { CloseAsk } from './closeAsk.ts'

interface CloseCoordinatorDeps {
  listInFlightWork(): Promise<InFlightWorkItem[]>
  closeAsk: Pick<CloseAsk, 'ask' | 'refresh' | 'holdSchedules' | 'minimizeWindow'>
  quit(): void
}

/** Items that the question names; the others are only counted. */
const CLOSE_QUESTION_LINES = 5
const CLOSE_QUESTION_REFRESH_MS = 1000

export function createCloseCoordinator({ listInFlightWork, closeAsk, quit }: CloseCoordinatorDeps) {
  let decision: Promise<CloseOutcome> | undefined

  async function decide(): Promise<CloseOutcome> {
    const work = await listInFlightWork()
    if (work.length > 0) {
      closeAsk.holdSchedules(true)
      const answer = await ask(work)
      if (answer === 'keep' || answer === 'minimize') {
        closeAsk.holdSchedules(false)
        if (answer === 'minimize') closeAsk.minimizeWindow()
        return 'kept-open'
      }
    }
    quit()
    return 'quit'
  }

  async function ask(work: InFlightWorkItem[]): Promise<CloseAnswer> {
    let shown = closeQuestion(work)
    let answered = false

    async function refresh() {
      // A list that can't be read now stays as it is.
      const question = await listInFlightWork().then(closeQuestion, () => shown)
      if (answered || isDeepStrictEqual(question, shown)) return
      shown = question
      closeAsk.refresh(question)
    }

    const timer = setInterval(refresh, CLOSE_QUESTION_REFRESH_MS)
    try {
      return await closeAsk.ask(shown)
    } catch {
      // Its page is gone, and nobody is left who could answer.
      return 'no-window'
    } finally {
      answered = true
      clearInterval(timer)
    }
  }

  return {
    /** A close while the user is being asked joins that question. */
    requestClose(): Promise<CloseOutcome> {
      decision ??= decide().finally(() => {
        decision = undefined
      })
      return decision
    },
  }
}

function closeQuestion(work: InFlightWorkItem[]): CloseQuestion {
  return { items: work.slice(0, CLOSE_QUESTION_LINES), more: Math.max(0, work.length - CLOSE_QUESTION_LINES) }
}
