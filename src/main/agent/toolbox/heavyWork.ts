/**
 * Work of tools that would hold up everything else: it is done on a thread beside. The thread starts with the first
 * request and is ended when a turn is stopped, or when an expression doesn't come to an end.
 */
import { Worker } from 'node:worker_threads'
import type { ModelImage } from './images.ts'
import type { FileSearch, FoundText, TextSearch } from './search.ts'

interface HeavyRequests {
  searchText: { args: TextSearch; value: FoundText }
  findFiles: { args: FileSearch; value: string[] }
  imageForModel: { args: { bytes: Uint8Array; mimeType: string }; value: ModelImage }
}

export type HeavyRequest = {
  [Type in keyof HeavyRequests]: { id: number; type: Type; args: HeavyRequests[Type]['args'] }
}[keyof HeavyRequests]

export type HeavyAnswer = { id: number; value: unknown } | { id: number; error: string } | { alive: true }

export type HeavyWork = ReturnType<typeof createHeavyWork>

interface Waiting {
  resolve(value: unknown): void
  reject(error: Error): void
}

/** No file takes so long to search, unless its expression tries every way to match. */
const SILENCE_MS = 10_000
const ENDLESS = 'This took too long and was ended. Search a smaller folder, or with a simpler expression.'
const ABORTED = 'Operation aborted'

/** `entry`: the program in worker.ts, or what the build made of it. */
export function createHeavyWork(entry: string) {
  let worker: Worker | undefined
  let requests = 0
  let deadline: NodeJS.Timeout | undefined
  const waiting = new Map<number, Waiting>()

  async function run<Type extends keyof HeavyRequests>(
    type: Type,
    args: HeavyRequests[Type]['args'],
    signal?: AbortSignal,
  ): Promise<HeavyRequests[Type]['value']> {
    if (signal?.aborted) throw new Error(ABORTED)
    worker ??= start()
    const id = (requests += 1)
    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    const abort = () => end(ABORTED)
    signal?.addEventListener('abort', abort)
    waiting.set(id, { resolve, reject })
    worker.postMessage({ id, type, args })
    worker.ref()
    watch()
    try {
      // The thread answers each request with the value that belongs to its type.
      return (await promise) as HeavyRequests[Type]['value']
    } finally {
      signal?.removeEventListener('abort', abort)
      waiting.delete(id)
      if (waiting.size === 0) {
        clearTimeout(deadline)
        worker?.unref()
      }
    }
  }

  function start(): Worker {
    const started = new Worker(entry, { stdout: false, env: {} })
    started.on('message', (answer: HeavyAnswer) => {
      if (started !== worker) return
      watch()
      if ('alive' in answer) return
      const request = waiting.get(answer.id)
      if ('error' in answer) request?.reject(new Error(answer.error))
      else request?.resolve(answer.value)
    })
    started.on('error', (error) => started === worker && end(error.message))
    return started
  }

  function watch() {
    clearTimeout(deadline)
    if (waiting.size > 0) deadline = setTimeout(() => end(ENDLESS), SILENCE_MS)
  }

  function end(reason: string) {
    const ended = worker
    worker = undefined
    void ended?.terminate()
    clearTimeout(deadline)
    for (const { reject } of waiting.values()) reject(new Error(reason))
  }

  return { run, dispose: () => end(ABORTED) }
}
