/** The thread that holds the sandbox, searches folders and prepares pictures; see heavyWork.ts. */
import { parentPort, workerData } from 'node:worker_threads'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { editedFile } from './exactEdit.ts'
import { handedOver, type HeavyAnswer, type HeavyRequest } from './heavyWork.ts'
import { imageForModel } from './images.ts'
import { glanceAt, readLines } from './largeText.ts'
import type { SandboxOptions } from './sandbox.ts'
import { createSandboxFiles } from './sandboxFiles.ts'
import { findFiles, searchText } from './search.ts'

const SIGN_OF_LIFE_MS = 250

/**
 * Only a message with a value gets its transfer list from `handedOver`; errors and signs of life
 * go out with an empty one.
 */
const answer = (message: HeavyAnswer) =>
  parentPort?.postMessage(message, 'value' in message ? handedOver(message.value) : [])
const options: SandboxOptions | undefined = workerData
const sandbox = options && import('just-bash').then((emulator) => createSandboxFiles(emulator, options))
// Without a handler here, a failed import would be an unhandled rejection before anyone asks for
// the sandbox. The error isn't lost: `work` awaits the same promise, so each sandbox request fails
// with it.
sandbox?.catch(() => {})
const running = new Map<number, AbortController>()
let lastSign = 0

// Whoever waits ends this thread when it says nothing for a while: an expression may never come to an end.
setInterval(() => running.size > 0 && giveSignOfLife(), SIGN_OF_LIFE_MS).unref()

parentPort?.on('message', async (request: HeavyRequest) => {
  const { id } = request
  // A stop gets no answer of its own, and one for an id that has already ended does nothing. Only
  // the sandbox is given the signal, so other work runs on and still answers.
  if (request.type === 'stop') return running.get(id)?.abort()
  const stopped = new AbortController()
  running.set(id, stopped)
  try {
    answer({ id, value: await work(request, stopped.signal) })
  } catch (error) {
    answer({ id, error: extractMessage(error) })
  } finally {
    running.delete(id)
  }
})

async function work(request: Exclude<HeavyRequest, { type: 'stop' }>, signal: AbortSignal): Promise<unknown> {
  switch (request.type) {
    case 'searchText':
      return searchText(request.args, giveSignOfLife)
    case 'findFiles':
      return findFiles(request.args, giveSignOfLife)
    case 'glanceAt':
      return glanceAt(request.args)
    case 'readLines':
      return readLines(request.args, giveSignOfLife)
    case 'editedFile':
      return editedFile(request.args)
    case 'imageForModel':
      return imageForModel(Buffer.from(request.args.bytes), request.args.mimeType)
    case 'sandbox':
      return (await sandbox)?.(request.args, signal)
  }
}

function giveSignOfLife() {
  // The timer can't fire while synchronous code holds the thread, so long searches are handed this
  // function too. Both share `lastSign`: after a sign at 1000 ms, a call at 1249 is dropped and
  // one at 1250 goes out.
  if (Date.now() - lastSign < SIGN_OF_LIFE_MS) return
  lastSign = Date.now()
  answer({ alive: true })
}
