/**
 * A computer for the orchestrator's tests: one GPU that loads and stops chat models, a media runner, models on disk and
 * those that must be downloaded, and a user who answers when the test says so. It notes everything that must never
 * happen to them.
 */
import type { ArtifactRunResult } from '../../../../common/types/media.ts'
import type { MediaRun } from '../mediaRun.ts'
import type { TestClock } from './clock.ts'

export interface TestRun extends MediaRun {
  ms: number
  model: string
}

interface Question {
  name: string
  answer(yes: boolean): void
}

const LOAD_MS = 200
const STOP_MS = 300

export function createMachine({ sleep }: TestClock, must: (holds: boolean, rule: string) => void) {
  const questions: Question[] = []
  const swaps = { stops: 0, reloads: 0 }
  let chatLoaded = false
  let chatStreams = 0
  let modelRequests = 0
  let stopping = false
  let activeRun: { run: TestRun; end(result: ArtifactRunResult): void } | null = null

  const gpu = {
    async stopChatForMedia() {
      must(chatStreams === 0, 'no stream is cut by a stop')
      swaps.stops += 1
      stopping = true
      await sleep(STOP_MS)
      stopping = false
      chatLoaded = false
    },
    freeComfyMemory: () => sleep(50),
    async restartChatBackend(unwanted: AbortSignal) {
      swaps.reloads += 1
      await loadChat(unwanted)
    },
    chatRequestsOpen: () => modelRequests,
  }

  async function loadChat(signal?: AbortSignal) {
    await sleep(LOAD_MS, signal)
    must(!activeRun || activeRun.run.keepModelsLoaded === true, 'no chat model loads while media has the GPU')
    must(!stopping, 'no chat model loads while the chat servers are being stopped')
    chatLoaded = true
  }

  /** One model request as the chat engine makes it: counted before it waits, so that no media run slips in between. */
  async function requestChat(ms: number, signal: AbortSignal, awaitChatWindow: (signal: AbortSignal) => Promise<void>) {
    modelRequests += 1
    try {
      await awaitChatWindow(signal)
      if (!chatLoaded) await loadChat(signal)
      chatStreams += 1
      await sleep(ms, signal).finally(() => {
        chatStreams -= 1
      })
    } finally {
      modelRequests -= 1
    }
  }

  function startArtifactRun(run: TestRun): Promise<ArtifactRunResult> {
    must(!activeRun, 'one media run at a time')
    must(run.keepModelsLoaded === true || !chatLoaded, 'media and chat are never on the GPU together')
    const { promise, resolve } = Promise.withResolvers<ArtifactRunResult>()
    const finished = new AbortController()
    const end = (result: ArtifactRunResult) => {
      activeRun = null
      finished.abort()
      resolve(result)
    }
    activeRun = { run, end }
    sleep(run.ms, finished.signal).then(
      () => end({ state: 'completed', items: [] }),
      () => {},
    )
    return promise
  }

  /** Waits for the user, and takes the question back when the signal fires. */
  function askUser(name: string, signal: AbortSignal): Promise<boolean> {
    const { promise, resolve, reject } = Promise.withResolvers<boolean>()
    const question = { name, answer: resolve }
    const drop = () => reject(new Error('stopped'))
    questions.push(question)
    if (signal.aborted) drop()
    signal.addEventListener('abort', drop)
    return promise.finally(() => {
      questions.splice(questions.indexOf(question), 1)
      signal.removeEventListener('abort', drop)
    })
  }

  return {
    gpu,
    loadChat,
    requestChat,
    startArtifactRun,
    cancelActiveArtifactRun: () => activeRun?.end({ state: 'cancelled', items: [], error: 'Generation cancelled.' }),
    askUser,
    questions,
    swaps,
    isStopping: () => stopping,
  }
}
