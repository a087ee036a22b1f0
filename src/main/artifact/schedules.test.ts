/**
 * Media runs, chats, cancels and faults of ComfyUI in random order, on a clock that stands still between the moves. A
 * failing schedule is printed with its seed, shrunk to the few moves that matter. SCHEDULES=100000 runs that many.
 */
import * as fc from 'fast-check'
import { beforeEach, expect, test, vi } from 'vitest'
import type { ArtifactRunPayload, ArtifactRunResult } from '../../common/types/media.ts'
import { ComfyUiPresetSchema } from '../../common/types/preset.ts'
import { createOrchestrator } from '../kernel/orchestrator/orchestrator.ts'
import { createTestClock } from '../kernel/orchestrator/testing/clock.ts'
import { createArtifact, type Artifact } from './artifact.ts'
import { artifactRunTag } from './run/activeRun.ts'
import { createSimulatedComfy, type ComfyFault } from './testing/simulatedComfy.ts'

/**
 * `which` is no run id but a position, taken modulo what is open at that moment. So a schedule
 * stays valid when moves are shrunk away from it.
 */
type Move =
  | { move: 'run'; batchSize: number; steps: number; fault: ComfyFault }
  | { move: 'chat'; ms: number }
  | { move: 'cancel'; which: number }
  | { move: 'crash' }
  | { move: 'closeWindow' }
  | { move: 'pass'; ms: number }

/**
 * The weights add up to 17, so about 5 moves in 17 start a run, while a crash and a closed window
 * share 1 in 17. Three of the six fault entries are 'none', which leaves about half of the runs
 * without a fault.
 */
const moves = fc.array(
  fc.oneof(
    {
      weight: 5,
      arbitrary: fc.record({
        move: fc.constant('run' as const),
        batchSize: fc.integer({ min: 1, max: 3 }),
        steps: fc.integer({ min: 1, max: 6 }),
        fault: fc.constantFrom<ComfyFault>('none', 'none', 'none', 'fails', 'deaf', 'drops'),
      }),
    },
    { weight: 3, arbitrary: fc.record({ move: fc.constant('chat' as const), ms: fc.constantFrom(50, 400, 2500) }) },
    { weight: 3, arbitrary: fc.record({ move: fc.constant('cancel' as const), which: fc.nat(5) }) },
    { weight: 1, arbitrary: fc.constantFrom<Move>({ move: 'crash' }, { move: 'closeWindow' }) },
    {
      weight: 5,
      arbitrary: fc.record({ move: fc.constant('pass' as const), ms: fc.constantFrom(3, 20, 130, 700, 3000) }),
    },
  ),
  { minLength: 2, maxLength: 14 },
)

/** What a run may still have with ComfyUI after its end. */
const FREE_AFTER_MS = 2000

/**
 * Puts the orchestrator and the artifact together on one test clock, with the simulated ComfyUI
 * below them. Broken rules are gathered in `faults` and not thrown, since a throw inside a
 * callback could be caught by the code under test and get lost.
 */
function createWorld() {
  const faults: string[] = []
  const clock = createTestClock()
  // When each run reported its end, by run id. `check` measures from here how long its prompts may
  // stay.
  const endedAt = new Map<string, number>()
  /** What isn't over, with the way to cancel it. */
  const open = new Map<string, () => void>()
  // The payload is kept beside the result, because `finish` compares the pictures with the batch
  // size and the run id.
  const settled: [ArtifactRunPayload, ArtifactRunResult][] = []
  const watchers = new Set<(status: string) => void>()
  let status = 'running'
  // Stands for the chat model on the GPU: stopping the chat for media clears it, and a restart or
  // a chat that gets its window sets it.
  let chatLoaded = true
  // Requests that wait for their chat window count here as well as answers that are streaming. The
  // orchestrator reads the number through `chatRequestsOpen`.
  let streams = 0
  const must = (holds: boolean, rule: string) => void (holds || faults.push(`${rule} (at ${clock.now()} ms)`))

  // The status changes before the watchers hear of it, so one that asks the service gets the new
  // value. The copy keeps a watcher that is added meanwhile out of this round.
  const setStatus = (next: string) => {
    status = next
    for (const watcher of [...watchers]) watcher(next)
  }
  const comfy = createSimulatedComfy(clock, () => setStatus('failed'))
  const log = { info: () => {}, warn: () => {}, error: () => {} }

  const orchestrator = createOrchestrator<ArtifactRunPayload>({
    gpu: {
      async stopChatForMedia() {
        must(streams === 0, 'no answer is cut off')
        await clock.sleep(80)
        chatLoaded = false
      },
      // `artifact` is declared further down and itself needs the orchestrator. That works because
      // these functions read it when they are called, not while the orchestrator is being created.
      freeComfyMemory: () => artifact.freeComfyMemory(),
      async restartChatBackend() {
        must(!comfy.isWorking(), 'the chat model comes back to a free GPU')
        await clock.sleep(150)
        chatLoaded = true
      },
      chatRequestsOpen: () => streams,
    },
    runner: {
      startArtifactRun: (run) => artifact.startArtifactRun(run),
      cancelActiveArtifactRun: () => artifact.cancelActiveArtifactRun(),
      artifactRunTag,
      prepareRunModels: async () => ({ state: 'ready' }),
    },
    events: { emitQueueEvent: () => {}, emitArtifactPhase: () => {} },
    // A warning counts as a fault only while ComfyUI is running; after a crash or during a start
    // it is to be expected.
    warn: (message) => void (status === 'running' && faults.push(message)),
    sleep: clock.sleep,
  })

  const artifact: Artifact = createArtifact({
    orchestrator,
    ...comfy,
    clock,
    // Each call builds a new object, so `currentStatus` is the status at the time of the call and
    // does not follow later changes.
    comfyService: () => ({
      currentStatus: status,
      baseUrl: 'http://comfy',
      async start() {
        setStatus('starting')
        await comfy.start()
        setStatus('running')
        return 'running'
      },
      stop: async () => 'stopped',
      getLoopbackAuthToken: () => '',
      get_info: () => ({}),
      setPresetParameters: async () => {},
      customNodes: {} as never,
    }),
    watchComfyStatus(watcher) {
      watchers.add(watcher)
      return () => void watchers.delete(watcher)
    },
    sharedUsePolicy: () => null,
    offeredPreset: async () => undefined,
    backends: {} as never,
    readMediaAsDataUri: async () => undefined,
    isDeveloperMode: () => false,
    platform: 'linux',
    log,
    questions: { ask: async () => ({ models: [] }) },
    requestDownloadConsent: async () => {},
    reports: {
      beginArtifactRunSnapshot: () => {},
      emitArtifactItem: () => {},
      emitArtifactPhase: () => {},
      emitArtifactDone: ({ runId }) => {
        must(!endedAt.has(runId), 'a run ends once')
        endedAt.set(runId, clock.now())
      },
      emitFailure: () => {},
      saveMediaItems: async () => {},
      log,
    },
  })

  // Node 9 carries the steps and the fault to the simulated ComfyUI, which reads them from there.
  // The run id as file name prefix ends up in the picture's file name, by which `finish` tells
  // whose picture it is.
  function run({ batchSize, steps, fault }: Extract<Move, { move: 'run' }>) {
    const runId = `run-${settled.length + open.size}-${clock.now()}-${Math.random()}`
    const comfyUiApiWorkflow = { 9: { class_type: 'SaveImage', inputs: { filename_prefix: runId, steps, fault } } }
    const preset = ComfyUiPresetSchema.parse({ type: 'comfy', backend: 'comfyui', name: 'P', comfyUiApiWorkflow })
    const params = { prompt: '', negativePrompt: '', seed: 1, inferenceSteps: steps, width: 8, height: 8, batchSize }
    const payload: ArtifactRunPayload = {
      runId,
      mode: 'imageGen',
      preset,
      params,
      inputs: [],
      owner: { kind: 'panel' },
    }
    open.set(runId, () => orchestrator.cancelArtifactRun(runId))
    void orchestrator.submitArtifactRun(payload).then((result) => {
      open.delete(runId)
      settled.push([payload, result])
    })
  }

  // Takes a turn, waits for the chat window, then streams for `ms`. Cancelling aborts whichever of
  // these is under way, and the turn is given back after a failure too.
  async function chat(ms: number) {
    const runId = `chat-${clock.now()}-${Math.random()}`
    const stop = new AbortController()
    open.set(runId, () => stop.abort())
    try {
      const turn = { runId, conversationKey: runId, needsGpu: true, joinsTurnQueue: true }
      await orchestrator.submitTextRequest(turn, stop.signal)
      streams += 1
      await orchestrator.awaitChatWindow(stop.signal).finally(() => (streams -= 1))
      must(!comfy.isWorking(), 'a chat and ComfyUI never share the GPU')
      chatLoaded = true
      streams += 1
      await clock.sleep(ms, stop.signal).finally(() => (streams -= 1))
    } catch {
      must(stop.signal.aborted, 'a chat fails only when it is cancelled')
    }
    orchestrator.finishTextRequest(runId)
    open.delete(runId)
  }

  // Called after each move and handed to the clock for the time that passes. A run that ended at
  // 1000 ms may still have a prompt at 3000 ms, but not at 3001; one that hasn't ended has no
  // limit here.
  function check() {
    const now = clock.now()
    const clients = comfy.clients()
    must(new Set(clients).size <= 1, 'ComfyUI has the prompts of one run')
    must(clients.length === 0 || !chatLoaded, 'no chat model is on the GPU while ComfyUI works')
    for (const client of clients) {
      const ended = endedAt.get(client.replace('zmbx-artifact-', ''))
      must(ended === undefined || now - ended <= FREE_AFTER_MS, 'what ends a run frees the GPU within 2 seconds')
    }
  }

  return {
    faults,
    check,
    settle: clock.settle,
    // Runs and chats are started without waiting for them, so that later moves fall in the middle
    // of them. Only 'pass' moves the clock. With three things open, a cancel with `which` 5 takes
    // the one at index 2.
    async make(move: Move) {
      if (move.move === 'run') run(move)
      else if (move.move === 'chat') void chat(move.ms)
      else if (move.move === 'cancel') [...open.values()][move.which % Math.max(1, open.size)]?.()
      else if (move.move === 'crash') comfy.crash()
      else if (move.move === 'closeWindow') orchestrator.cancelAllArtifactRuns('closed')
      else if (move.move === 'pass') await clock.pass(move.ms, check)
    },
    async finish() {
      // Twenty minutes on the test clock, four times as long as a request to a hanging ComfyUI is
      // kept waiting.
      await clock.pass(1_200_000, check)
      must(open.size === 0, `everything comes to an end, also ${[...open.keys()].join()}`)
      must(comfy.clients().length === 0, "ComfyUI's queue is empty")
      must(chatLoaded, 'the chat has its model back')
      for (const [{ runId, params }, { state, items }] of settled) {
        const urls = items.map((item) => (item.type === 'image' ? item.imageUrl : ''))
        must(state !== 'completed' || urls.length === params.batchSize, 'a completed run has all its pictures')
        // A picture that is listed twice makes the set smaller than the list. An item that is no
        // image has become an empty address, which contains no run id and so fails too; a run
        // without items passes.
        must(new Set(urls).size === urls.length && urls.every((url) => url.includes(runId)), 'and none of another run')
      }
    },
  }
}

// A workflow without a size is worth a line each time.
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}))

test('no order of runs, chats, cancels and faults keeps the GPU, or mixes up two runs', async () => {
  await fc.assert(
    fc.asyncProperty(moves, async (schedule) => {
      // A new world for each schedule, since fast-check replays many shortened ones while it
      // shrinks, and nothing may carry over between them.
      const world = createWorld()
      for (const move of schedule) {
        await world.make(move)
        await world.settle()
        world.check()
      }
      await world.finish()
      expect(world.faults).toEqual([])
    }),
    { numRuns: Number(process.env.SCHEDULES ?? 2000) },
  )
}, 3_600_000)
