/**
 * Work of tools that would hold up everything else: it is done on a thread beside, which also holds the sandbox. What is
 * stopped gets a moment to end by itself; an expression or a command that doesn't come to an end takes its thread along.
 */
import { isMarkedAsUntransferable, Worker } from 'node:worker_threads'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { EditedFile, FileEdits } from './exactEdit.ts'
import type { ModelImage } from './images.ts'
import type { FilePlace, Glance, LineRange } from './largeText.ts'
import type { SandboxCall, SandboxOptions } from './sandbox.ts'
import type { FileSearch, FoundText, TextSearch } from './search.ts'

interface HeavyRequests {
  searchText: { args: TextSearch; value: FoundText }
  findFiles: { args: FileSearch; value: string[] }
  glanceAt: { args: FilePlace; value: Glance | undefined }
  readLines: { args: LineRange; value: string | undefined }
  editedFile: { args: FileEdits; value: EditedFile }
  imageForModel: { args: { bytes: Uint8Array; mimeType: string }; value: ModelImage }
  sandbox: { args: SandboxCall; value: unknown }
}

export type HeavyRequest =
  | {
      [Type in keyof HeavyRequests]: { id: number; type: Type; args: HeavyRequests[Type]['args'] }
    }[keyof HeavyRequests]
  | { id: number; type: 'stop' }

export type HeavyAnswer = { id: number; value: unknown } | { id: number; error: string } | { alive: true }

export type HeavyWork = ReturnType<typeof createHeavyWork>

interface Waiting {
  resolve(value: unknown): void
  reject(error: Error): void
  /** Nobody waits any more, but the work still goes on. */
  stopped?: NodeJS.Timeout
}

/** A thread that works gives signs of life, unless an expression tries every way to match. */
const SILENCE_MS = 30_000
const ENDS_ITSELF_MS = 500
const ENDLESS = 'This took too long and was ended. Try it with less at once, or in a simpler way.'
const ABORTED = 'Operation aborted'

/** `bytes` go to the other thread as they are, and are gone here: a copy of a large file is as large. */
export function handedOver(message: unknown): ArrayBuffer[] {
  const bytes = isRecord(message) ? message.bytes : undefined
  if (!(bytes instanceof Uint8Array) || !(bytes.buffer instanceof ArrayBuffer)) return []
  // Small ones share their memory with others.
  return isMarkedAsUntransferable(bytes.buffer) ? [] : [bytes.buffer]
}

/** `entry`: the program in worker.ts, or what the build made of it. `sandbox`: the one that the thread holds. */
export function createHeavyWork(entry: string, sandbox?: SandboxOptions) {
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
    const thread = (worker ??= start())
    const id = (requests += 1)
    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    const request: Waiting = { resolve, reject }
    const stop = () => {
      reject(new Error(ABORTED))
      thread.postMessage({ id, type: 'stop' })
      request.stopped = setTimeout(() => thread === worker && end(ABORTED), ENDS_ITSELF_MS)
    }
    signal?.addEventListener('abort', stop)
    waiting.set(id, request)
    thread.postMessage({ id, type, args }, handedOver(args))
    thread.ref()
    watch()
    try {
      // The thread answers each request with the value that belongs to its type.
      return (await promise) as HeavyRequests[Type]['value']
    } finally {
      signal?.removeEventListener('abort', stop)
    }
  }

  function start(): Worker {
    const started = new Worker(entry, { env: {}, workerData: sandbox })
    started.on('message', (answer: HeavyAnswer) => {
      if (started !== worker) return
      if (!('alive' in answer)) settle(answer)
      watch()
    })
    started.on('error', (error) => started === worker && end(error.message))
    started.unref()
    return started
  }

  function settle(answer: Exclude<HeavyAnswer, { alive: true }>) {
    const request = waiting.get(answer.id)
    if (!request) return
    waiting.delete(answer.id)
    clearTimeout(request.stopped)
    if ('error' in answer) request.reject(new Error(answer.error))
    else request.resolve(answer.value)
    if (waiting.size === 0) worker?.unref()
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
    for (const { reject, stopped } of waiting.values()) {
      clearTimeout(stopped)
      reject(new Error(reason))
    }
    waiting.clear()
  }

  return {
    run,
    /** Ahead of the first request, which would have to wait for it. */
    warmUp: () => void (worker ??= start()),
    dispose: () => end(ABORTED),
  }
}
