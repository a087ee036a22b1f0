/** Hands work on whole pictures to a thread beside the window's own. The thread ends when it has had nothing to do. */
import type { PictureAnswer, PictureTask, PictureWork } from './pictureWorker.ts'

type Task<Kind extends keyof PictureWork> = Parameters<PictureWork[Kind]>[0]
type Result<Kind extends keyof PictureWork> = Awaited<ReturnType<PictureWork[Kind]>>

const IDLE_MS = 10_000

let worker: Worker | undefined
let idle: ReturnType<typeof setTimeout> | undefined
let lastId = 0
/**
 * The promises still to be settled, by the id of their task. An entry leaves when its answer comes
 * or when the thread fails, so an empty map means that the thread has nothing to do.
 */
const waiting = new Map<number, PromiseWithResolvers<unknown>>()

export async function workOnPicture<Kind extends keyof PictureWork>(
  kind: Kind,
  task: Task<Kind>,
): Promise<Result<Kind>> {
  // Has to come before the post: a timer left from the last answer could otherwise end the thread
  // in the middle of this task.
  clearTimeout(idle)
  worker ??= startWorker()
  // Ids go on counting when a new thread replaces an old one, so no two tasks share one.
  const id = (lastId += 1)
  const answer = Promise.withResolvers<unknown>()
  waiting.set(id, answer)
  worker.postMessage({ id, kind, task: task as never } satisfies PictureTask)
  return answer.promise as Promise<Result<Kind>>
}

function startWorker(): Worker {
  const started = new Worker(new URL('./pictureWorker.ts', import.meta.url), { type: 'module', name: 'pictures' })
  started.addEventListener('message', ({ data }: MessageEvent<PictureAnswer>) => {
    const answer = waiting.get(data.id)
    waiting.delete(data.id)
    if ('error' in data) answer?.reject(new Error(data.error))
    else answer?.resolve(data.result)
    if (waiting.size === 0) idle = setTimeout(endWorker, IDLE_MS)
  })
  started.addEventListener('error', ({ message }) => {
    // The event doesn't say which task it belongs to, so all that wait are rejected. The next call
    // then starts a new thread.
    for (const { reject } of waiting.values()) reject(new Error(message || 'The pictures thread could not start'))
    waiting.clear()
    endWorker()
  })
  return started
}

function endWorker(): void {
  worker?.terminate()
  worker = undefined
}
