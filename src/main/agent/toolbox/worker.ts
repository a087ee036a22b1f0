/** The thread that searches folders and prepares pictures; see heavyWork.ts. */
import { parentPort } from 'node:worker_threads'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import type { HeavyAnswer, HeavyRequest } from './heavyWork.ts'
import { imageForModel } from './images.ts'
import { findFiles, searchText } from './search.ts'

const SIGN_OF_LIFE_MS = 250

const answer = (message: HeavyAnswer) => parentPort?.postMessage(message)
let lastSign = 0

parentPort?.on('message', async (request: HeavyRequest) => {
  const { id } = request
  try {
    answer({ id, value: await work(request) })
  } catch (error) {
    answer({ id, error: extractMessage(error) })
  }
})

function work(request: HeavyRequest) {
  switch (request.type) {
    case 'searchText':
      return searchText(request.args, giveSignOfLife)
    case 'findFiles':
      return findFiles(request.args, giveSignOfLife)
    case 'imageForModel':
      return imageForModel(Buffer.from(request.args.bytes), request.args.mimeType)
  }
}

/** Whoever waits ends this thread when it says nothing for a while: an expression may never come to an end. */
function giveSignOfLife() {
  if (Date.now() - lastSign < SIGN_OF_LIFE_MS) return
  lastSign = Date.now()
  answer({ alive: true })
}
