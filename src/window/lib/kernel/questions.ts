/**
 * Takes the questions of the main process. It asks again until this page says that it has heard, so each is answered once,
 * with one result or one error.
 */
import { extractMessage, isCancellation } from '../../../common/lib/appErrors.ts'
import { codedTextOf, type CodedText } from '../../../common/lib/codedTextOf.ts'

/** Tells the waiting side that its question is still being worked on. */
const PING_INTERVAL_MS = 30_000

interface Question {
  requestId: string
}

type Answer = { requestId: string } & ({ result: unknown } | { error: string; coded?: CodedText; cancelled?: true })

interface Answering<Asked extends Question> {
  /** `dropped` fires when nobody waits for the answer any more. */
  resultOf(question: Asked, dropped: AbortController): Promise<unknown>
  respond(answer: Answer): Promise<void>
  /** Where the waiting side takes a sign of life. */
  ping?(requestId: string): Promise<void>
}

export function answerQuestions<Asked extends Question>(
  listen: (hear: (question: Asked | (Question & { kind: 'drop' })) => void) => unknown,
  { resultOf, respond, ping }: Answering<Asked>,
): void {
  const heard = new Map<string, AbortController>()

  async function answer(question: Asked, dropped: AbortController): Promise<void> {
    const { requestId } = question
    const pings = ping && setInterval(() => dropped.signal.aborted || told(ping(requestId)), PING_INTERVAL_MS)
    try {
      const result = await resultOf(question, dropped)
      told(respond({ requestId, result }))
    } catch (error) {
      const coded = codedTextOf(error)
      const details = { ...(coded && { coded }), ...(isCancellation(error) && { cancelled: true as const }) }
      told(respond({ requestId, error: extractMessage(error), ...details }))
    } finally {
      clearInterval(pings)
    }
  }

  listen((question) => {
    if ('kind' in question && question.kind === 'drop') return void heard.get(question.requestId)?.abort()
    hostApi.questions.heard(question.requestId)
    if (heard.has(question.requestId)) return
    const dropped = new AbortController()
    heard.set(question.requestId, dropped)
    void answer(question as Asked, dropped)
  })
}

/** Whoever asked may have stopped waiting. */
function told(answer: Promise<void>): void {
  answer.catch((failure: unknown) => console.warn('An answer was not taken:', failure))
}
