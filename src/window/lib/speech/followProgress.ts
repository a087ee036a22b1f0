/** The application's own speech services say how far a run is, to whoever asks by the name that he gave it. */
import { z } from 'zod'

const ASKED_EVERY_MS = 1000
const AnswerSchema = z.object({ data: z.object({ done: z.number() }) })

/** Takes the part that is done, from 0 to 1. */
export type OnProgress = (done: number) => void

/** Ends with the call of what it gives. A question without an answer is no failure of the run. */
export function followProgress(
  ask: (path: string) => Promise<Response>,
  run: string,
  onProgress: OnProgress,
): () => void {
  let isOver = false
  const timer = setInterval(async () => {
    const answer = await ask(`/api/progress/${run}`)
      .then((response) => response.json())
      .catch(() => undefined)
    const { data } = AnswerSchema.safeParse(answer)
    if (!isOver && data?.data.done) onProgress(data.data.done)
  }, ASKED_EVERY_MS)
  return () => {
    isOver = true
    clearInterval(timer)
  }
}
