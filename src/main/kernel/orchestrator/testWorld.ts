/**
 * A machine for the orchestrator's tests: a GPU that loads and stops models, a media runner, turns that run little
 * programs, a user who answers when the test says so, and a clock that stands still until the test moves it. It watches
 * for everything that must never happen and notes it in `faults`.
 */
import { isDeepStrictEqual } from 'node:util'
import type { KernelQueueEvent } from '../../../common/types/kernel.ts'
import type { ArtifactRunResult } from '../../../common/types/media.ts'
import type { RunModelsOptions, RunModelsOutcome } from './artifactRuns.ts'
import type { MediaRun } from './mediaRun.ts'
import { createOrchestrator } from './orchestrator.ts'
import { createUserWaits } from './userWaits.ts'

/** What a turn does once it runs. */
export type Step =
  | { do: 'model'; ms: number }
  | { do: 'generate'; ms: number; model: string; keepModelsLoaded?: boolean }
  | { do: 'delegate'; steps: Step[] }
  | { do: 'ask' }
  | { do: 'together'; steps: Step[] }

/** `chat`: a local model. `agent`: a cloud model that queues all the same. `cloud`: a cloud chat, which never queues. */
export type TurnKind = 'chat' | 'agent' | 'cloud' | 'summary'

interface Actor {
  /**
   * Also the run id, and for a turn the conversation key. `check` finds an actor's queue events by
   * it, so it must be unique.
   */
  name: string
  /** Whether it waits for the Turn Queue's place. */
  queues: boolean
  abort: AbortController
  /**
   * A panel run that failed or was declined counts as `done`; only a cancelled one is `cancelled`.
   */
  state: 'open' | 'done' | 'cancelled'
  /** Where it stands, for whoever reads a failure. */
  at: string
}

/**
 * One tool call that is running now. Its `abort` ends the call alone, while the abort of the actor
 * ends the whole turn.
 */
interface Tool {
  turn: string
  abort: AbortController
}

interface TestRun extends MediaRun {
  ms: number
  model: string
}

interface Question {
  name: string
  answer(yes: boolean): void
}

export type World = ReturnType<typeof createWorld>

/**
 * Milliseconds on the world's own clock; no real time passes for them.
 */
const LOAD_MS = 200
const STOP_MS = 300
const DOWNLOAD_MS = 400

export function createWorld() {
  // Broken rules are noted and not thrown. A throw inside a GPU or runner call would land in the
  // orchestrator and change the very schedule under test.
  const faults: string[] = []
  const events: KernelQueueEvent[] = []
  const phases: string[] = []
  const actors: Actor[] = []
  const tools: Tool[] = []
  const questions: Question[] = []
  const modelsOnDisk = new Set(['shipped'])
  // Turns in the middle of loading their chat model. `check` lets these hold the place even while
  // a question of theirs is open.
  const loadingTurns = new Set<string>()
  // Each stop of the chat servers for media needs one reload afterwards. `finish` compares the two
  // counts.
  const swaps = { stops: 0, reloads: 0 }

  // Moved by `pass` alone.
  let now = 0
  const timers: { at: number; ring(): void }[] = []
  let chatLoaded = false
  // `chatStreams` counts the requests that are producing an answer, `modelRequests` also those
  // that still wait for the GPU or for the model to load.
  let chatStreams = 0
  let modelRequests = 0
  let stopping = false
  let activeRun: { run: TestRun; end(result: ArtifactRunResult): void } | null = null

  function must(holds: boolean, rule: string) {
    if (!holds) faults.push(`${rule} (at ${now} ms)`)
  }

  function sleep(ms: number, signal?: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const timer = { at: now + ms, ring: resolve }
      const stop = () => {
        timers.splice(timers.indexOf(timer), 1)
        reject(new Error('stopped'))
      }
      // A signal that has already fired sends no second event, so the listener below would wait in
      // vain.
      if (signal?.aborted) return reject(new Error('stopped'))
      signal?.addEventListener('abort', stop)
      timer.ring = () => {
        // The listener must go when the timer rings. A later abort would look for a timer that has
        // left the list, get -1 from `indexOf`, and `splice(-1, 1)` would throw out somebody
        // else's timer.
        signal?.removeEventListener('abort', stop)
        resolve()
      }
      timers.push(timer)
    })
  }

  /** Lets everything run that waits for nothing but the event loop. */
  async function settle() {
    // Promise callbacks all run before `setImmediate` calls back, however long their chain is.
    await new Promise(setImmediate)
  }

  // Rings the timers one by one in the order of their time, with a settle and a check after each.
  // Say `pass(260)` starts at 0 with timers at 200 and 300: the first rings at 200, and if that
  // starts a sleep of 50, it rings too, at 250. The one at 300 stays, and the clock ends at 260.
  async function pass(ms: number) {
    const end = now + ms
    // Work that was only just started must get to set its timers before the first search.
    await settle()
    for (;;) {
      const next = timers.reduce<(typeof timers)[number] | undefined>(
        (first, timer) => timer.at <= end && (!first || timer.at < first.at) ? timer : first, undefined)
      if (!next) break
      timers.splice(timers.indexOf(next), 1)
      // The clock moves before the ring, so that whatever the timer wakes counts its own sleeps
      // from this moment.
      now = next.at
      next.ring()
      await settle()
      check()
    }
    now = end
  }

  const orchestrator = createOrchestrator<TestRun>({
    gpu: {
      async stopChatForMedia() {
        must(chatStreams === 0, 'no stream is cut by a stop')
        swaps.stops += 1
        stopping = true
        // No signal here: once begun, a stop runs its full time. The chat model counts as loaded
        // until the end of it, and `stopping` forbids a new load meanwhile.
        await sleep(STOP_MS)
        stopping = false
        chatLoaded = false
      },
      freeComfyMemory: () => sleep(50),
      async restartChatBackend() {
        swaps.reloads += 1
        await sleep(LOAD_MS)
        loadChat()
      },
      // Requests that still wait are reported as well, not just the streams.
      chatRequestsOpen: () => modelRequests,
    },
    runner: {
      startArtifactRun(run) {
        must(!activeRun, 'one media run at a time')
        must(modelsOnDisk.has(run.model), 'no run starts without its models')
        // Only a run with `keepModelsLoaded` may start beside a loaded chat model.
        must(run.keepModelsLoaded === true || !chatLoaded, 'media and chat are never on the GPU together')
        const { promise, resolve } = Promise.withResolvers<ArtifactRunResult>()
        const finished = new AbortController()
        // Ends a run by its time or by a cancel. `activeRun` is cleared before the result goes
        // out, so that the next run can start at once without breaking the rule of one at a time.
        // `finished` takes the timer of a cancelled run off the clock; the rejection this causes
        // is swallowed below, as the result is already given.
        const end = (result: ArtifactRunResult) => {
          activeRun = null
          finished.abort()
          resolve(result)
        }
        activeRun = { run, end }
        void sleep(run.ms, finished.signal).then(() => end({ state: 'completed', items: [] }), () => {})
        return promise
      },
      cancelActiveArtifactRun: () => activeRun?.end({ state: 'cancelled', items: [], error: 'Generation cancelled.' }),
      artifactRunTag: ({ runId }) => ({ runId }),
      prepareRunModels,
    },
    events: {
      emitQueueEvent(event) {
        // Looks at earlier events only, as this one is added afterwards. A turn that gave up its
        // place and comes back at position 2 is a fault; one that queues for the first time may
        // stand anywhere.
        must(event.action !== 'enqueued' || !happened(event.runKey, 'yielded') || (event.position ?? 1) === 1,
          `${event.runKey} goes first for the place it gave up`)
        events.push(event)
      },
      emitArtifactPhase: ({ runId }, phase) => void phases.push(`${runId} ${phase}`),
    },
    // No schedule here should give reason for a warning, so each one counts as a fault.
    warn: message => void faults.push(message),
    sleep,
  })
  const userWaits = createUserWaits(orchestrator)

  // Three ways out before anybody is asked or after: `broken` fails, a model on disk is ready, and
  // any other needs a yes and a download. A downloaded model stays on disk for the rest of the
  // schedule, so later runs do not ask for it.
  async function prepareRunModels(run: TestRun, options: RunModelsOptions): Promise<RunModelsOutcome> {
    await sleep(10)
    if (run.model === 'broken') return { state: 'failed', error: 'Required models are unavailable: no answer' }
    if (modelsOnDisk.has(run.model)) return { state: 'ready' }
    options.beforeAsking()
    // Binds turns only. A panel run has no conversation and its question carries the run id, so it
    // matches nothing here.
    must(!questions.some(({ name }) => name === `${options.conversationKey} needs ${run.model}`),
      'a turn is asked for a model once')
    const yes = await userWaits.awaitUser(options.conversationKey ?? undefined,
      () => askUser(`${options.conversationKey ?? run.runId} needs ${run.model}`, options.signal), { kind: 'download', summary: run.model })
    if (!yes) return { state: 'declined' }
    // The download takes no signal. It runs to its end and leaves the model on disk even if its
    // run is cancelled meanwhile.
    await sleep(DOWNLOAD_MS)
    modelsOnDisk.add(run.model)
    return { state: 'ready' }
  }

  function askUser(name: string, signal: AbortSignal): Promise<boolean> {
    return new Promise((resolve, reject) => {
      // Both ways out, an answer and an abort, go through here, so a question leaves the list
      // exactly once and a late abort finds no listener.
      const close = () => {
        questions.splice(questions.indexOf(question), 1)
        signal.removeEventListener('abort', drop)
      }
      const drop = () => {
        close()
        reject(new Error('stopped'))
      }
      const question = { name, answer: (yes: boolean) => { close(); resolve(yes) } }
      if (signal.aborted) return reject(new Error('stopped'))
      signal.addEventListener('abort', drop)
      questions.push(question)
    })
  }

  // The one place where the chat model becomes loaded, whether by a turn, a request or the reload
  // after media, so these rules cover all three.
  function loadChat() {
    must(!activeRun || activeRun.run.keepModelsLoaded === true, 'no chat model loads while media has the GPU')
    must(!stopping, 'no chat model loads while the chat servers are being stopped')
    chatLoaded = true
  }

  /** One model request as the chat engine makes it: counted before it waits, so that no media run slips in between. */
  async function request(ms: number, signal: AbortSignal) {
    modelRequests += 1
    try {
      await orchestrator.awaitChatWindow(signal)
      // Asked only after the wait for the window, since media may have pushed the model out during
      // it.
      if (!chatLoaded) {
        await sleep(LOAD_MS, signal)
        loadChat()
      }
      chatStreams += 1
      // The count must fall on an abort too, or the next stop for media would be blamed for
      // cutting a stream that is long gone.
      await sleep(ms, signal).finally(() => { chatStreams -= 1 })
    } finally {
      modelRequests -= 1
    }
  }

  // Starts a script and follows it to its end. A script may reject only after its own abort has
  // fired; any other rejection is a fault.
  function act(name: string, queues: boolean, script: (actor: Actor) => Promise<'done' | 'cancelled'>): Actor {
    const actor: Actor = { name, queues, abort: new AbortController(), state: 'open', at: 'start' }
    actors.push(actor)
    script(actor).then(
      state => { actor.state = state },
      error => {
        actor.state = 'cancelled'
        must(actor.abort.signal.aborted, `${name} fails only when it is cancelled: ${error}`)
      },
    )
    return actor
  }

  // Plays a turn as the app would: it queues, loads its model, does its steps in order and
  // finishes. The default name takes the number of actors so far, so the third actor, if an agent,
  // is `agent-2`.
  function startTurn(kind: TurnKind, steps: Step[], name = `${kind}-${actors.length}`): Actor {
    const queues = kind !== 'cloud'
    const local = kind === 'chat' || kind === 'summary'
    return act(name, queues, async actor => {
      const { signal } = actor.abort
      // Used for the first load and again as `readyAgain`, when a paused turn gets its place back.
      // Agents and cloud chats have nothing to load.
      const loadModel = async (ended: AbortSignal) => {
        if (!local) return
        loadingTurns.add(name)
        await sleep(LOAD_MS, ended).finally(() => loadingTurns.delete(name))
        // Tested after the load, so a place lost during those 200 ms shows up.
        must(orchestrator.turnQueueHolder() === name, 'a turn loads its model only while it holds the place')
        loadChat()
      }

      async function play(step: Step, stopped: AbortSignal): Promise<void> {
        stopped.throwIfAborted()
        actor.at = step.do
        if (step.do === 'model') {
          // A tool or a question before this step may have cost the turn its place, so it asks for
          // it again before each model call.
          await orchestrator.reclaimTurnPlace(name, stopped)
          must(!queues || orchestrator.turnQueueHolder() === name, 'a turn calls its model only while it holds the place')
          await (local ? request(step.ms, stopped) : sleep(step.ms, stopped))
        } else if (step.do === 'together') {
          // All inner steps start at once, so one turn can have media runs, questions and
          // delegates open together.
          await Promise.all(step.steps.map(inner => play(inner, stopped)))
        } else {
          // Inside a `delegate`, the inner steps get this tool's signal as their `stopped`.
          // Stopping the outer tool therefore ends the inner ones as well, and the error passes
          // through them up to the outer tool, which absorbs it.
          await runTool(name, stopped, async signal => {
            if (step.do === 'generate') await generate(step, name, signal)
            else if (step.do === 'ask') await userWaits.awaitUser(name, () => askUser(`${name} asks`, signal))
            else await orchestrator.runMediaRequest(async () => {
              for (const inner of step.steps) await play(inner, signal)
            }, { runKey: `${name}-media`, conversationKey: name, abortSignal: signal })
          })
        }
      }

      try {
        await orchestrator.submitTextRequest({
          runId: name, conversationKey: name, needsGpu: local, joinsTurnQueue: queues,
          work: kind === 'summary' ? 'summary' : kind === 'agent' ? 'agent' : 'chat',
          ...((kind === 'chat' || kind === 'agent') && {
            pause: { onUserWait: () => {}, onRequeued: () => {}, readyAgain: loadModel },
          }),
        }, signal)
        await loadModel(signal)
        for (const step of steps) await play(step, signal)
        // A cancelled media run resolves and does not reject, so a turn cancelled during its last
        // step could get this far and pass for done.
        signal.throwIfAborted()
        return 'done'
      } finally {
        // Runs on every way out, also when the turn is cancelled while it still queues.
        orchestrator.finishTextRequest(name)
      }
    })
  }

  /** The user can stop a tool alone; its turn goes on. */
  async function runTool(turn: string, turnStopped: AbortSignal, work: (signal: AbortSignal) => Promise<void>) {
    const tool = { turn, abort: new AbortController() }
    tools.push(tool)
    try {
      await work(AbortSignal.any([turnStopped, tool.abort.signal]))
    } catch (error) {
      // Only a stop of the tool alone is absorbed. If the turn was stopped too, or the work failed
      // by itself, the error goes on to the turn.
      if (turnStopped.aborted || !tool.abort.signal.aborted) throw error
    } finally {
      tools.splice(tools.indexOf(tool), 1)
    }
  }

  let runCount = 0
  // The result is not looked at: a turn goes on after a run that failed, was declined or was
  // cancelled. The run id begins with the turn's name, which `mayOnlyStopChat` relies on.
  async function generate(step: Extract<Step, { do: 'generate' }>, conversationKey: string, signal: AbortSignal) {
    const runId = `${conversationKey}-run-${runCount += 1}`
    const cancel = () => orchestrator.cancelArtifactRun(runId)
    signal.addEventListener('abort', cancel)
    await orchestrator.submitArtifactRun({ ...step, runId, conversationKey, mode: 'imageGen' }, { queue: 'queue' })
    signal.removeEventListener('abort', cancel)
  }

  /** A run from the image panel. */
  function startPanelRun(run: Pick<TestRun, 'ms' | 'model' | 'keepModelsLoaded'>, name = `panel-${actors.length}`): Actor {
    return act(name, true, async ({ abort: { signal } }) => {
      signal.addEventListener('abort', () => orchestrator.cancelArtifactRun(name))
      const { state } = await orchestrator.submitArtifactRun({ ...run, runId: name, mode: 'imageGen' })
      return state === 'cancelled' ? 'cancelled' : 'done'
    })
  }

  /** What must hold whenever nothing but time or the user can change anything. */
  function check() {
    const holder = orchestrator.turnQueueHolder()
    must(!holder || !userWaits.isWaitingOnUser(holder) || loadingTurns.has(holder), 'nobody holds the place while asked')
    // An actor is in line when its latest queue event carries a position.
    const inLine = actors.filter(({ name }) => name !== holder && lastEvent(name)?.position !== undefined)
    must(inLine.length === 0 || holder !== null, 'nobody waits while the place is free')
    // Takes the order in which actors were created as the order of arrival. If `agent-1` waits and
    // `chat-2` has started, that is a fault. Cloud chats are left out as they never queue, and so
    // are waiting turns that yielded, because they had their start already.
    for (const waiting of inLine.filter(({ name }) => !happened(name, 'yielded'))) {
      const behind = actors.slice(actors.indexOf(waiting))
      must(!behind.some(({ name, queues }) => queues && happened(name, 'started')), `nobody overtakes ${waiting.name}`)
    }
  }

  function lastEvent(runKey: string) {
    return events.findLast(event => event.runKey === runKey)
  }

  function happened(runKey: string, action: KernelQueueEvent['action']): boolean {
    return events.some(event => event.runKey === runKey && event.action === action)
  }

  /** Cancels a turn or run; whatever it waits for must end before the event loop turns. */
  async function cancel(actor: Actor | undefined) {
    actor?.abort.abort()
    await settle()
    // After the settle, a cancelled actor should have ended. If it is still open, the only excuse
    // is a running stop of the chat servers.
    if (actor?.state === 'open') mayOnlyStopChat(actor.name)
  }

  async function stopTool(tool: Tool | undefined) {
    tool?.abort.abort()
    await settle()
    if (tool && tools.includes(tool)) mayOnlyStopChat(tool.turn)
  }

  /** A stop of the chat servers is no wait: the run that asked for it lets it finish. */
  function mayOnlyStopChat(name: string) {
    // The media run that started last is the one the stop is for. It is either the panel run
    // itself or one of the turn's runs. The closing hyphen keeps `chat-1` from matching
    // `chat-10-run-3`.
    const onGpu = events.findLast(({ kind, action }) => kind === 'artifact' && action === 'started')?.runKey
    must(stopping && (onGpu === name || onGpu?.startsWith(`${name}-run-`) === true), `${name} ends at once when cancelled`)
  }

  /** The old window's questions and media runs go with it. */
  function replaceWindow() {
    userWaits.clearRendererWaits()
    orchestrator.cancelAllArtifactRuns('The app window was replaced')
  }

  /** Answers what is still asked and lets time pass until everything has ended, which it must. */
  async function finish() {
    for (let rounds = 0; actors.some(({ state }) => state === 'open'); rounds += 1) {
      // By then 201 seconds have passed on the world's clock, with a yes to a question in each
      // round that had one. `at` tells which step each of the stuck ones is in.
      if (rounds > 200) {
        const waiting = actors.filter(({ state }) => state === 'open').map(({ name, at }) => `${name} (${at})`)
        faults.push(`these wait for ever: ${waiting.join(', ')}`)
        return
      }
      questions[0]?.answer(true)
      await settle()
      check()
      await pass(1000)
    }
    // The last actor can end before the GPU is back with chat, so the reload gets time to finish
    // before the leftovers are counted.
    await pass(1000)
    const left = {
      holder: orchestrator.turnQueueHolder(),
      turns: orchestrator.textRequestsOpen(),
      media: orchestrator.artifactWorkOpen() || orchestrator.mediaRequestsQueued() > 0,
      questions: questions.length,
      gpuWithMedia: swaps.stops !== swaps.reloads,
    }
    const nothing = { holder: null, turns: 0, media: false, questions: 0, gpuWithMedia: false }
    must(isDeepStrictEqual(left, nothing), `nothing is left over: ${JSON.stringify(left)}`)
  }

  return {
    orchestrator, userWaits, startTurn, startPanelRun, cancel, stopTool, replaceWindow, pass, settle, check, finish,
    faults, events, phases, actors, tools, questions, swaps,
  }
}
