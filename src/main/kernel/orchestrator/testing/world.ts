/**
 * The orchestrator on a test machine, with turns that run little programs and a user who cancels them. It watches for
 * everything that must never happen, and notes it in `faults`.
 */
import { isDeepStrictEqual } from 'node:util'
import type { KernelQueueEvent } from '../../../../common/types/kernel.ts'
import type { RunModelsOptions, RunModelsOutcome } from '../artifactRuns.ts'
import { createOrchestrator } from '../orchestrator.ts'
import { createUserWaits } from '../userWaits.ts'
import { createTestClock } from './clock.ts'
import { createMachine, type TestRun } from './machine.ts'

/** What a turn does once it runs. */
export type Step =
  | { do: 'model'; ms: number }
  | { do: 'generate'; ms: number; model: string; keepModelsLoaded?: boolean }
  | { do: 'delegate'; steps: Step[] }
  | { do: 'ask' }
  | { do: 'together'; steps: Step[] }

/** `chat`: a local model. `agent`: a cloud model that queues all the same. `cloud`: a cloud chat, which never queues. */
export type TurnKind = 'chat' | 'agent' | 'cloud' | 'summary'

/**
 * Stays in `actors` after it ends, because `check` takes the order of that list for the order of
 * arrival.
 */
interface Actor {
  name: string
  /** Whether it waits for the Turn Queue's place. */
  queues: boolean
  /**
   * The user's cancel. `act` also reads its signal to tell an expected rejection from a fault.
   */
  abort: AbortController
  /**
   * Stays `open` until the actor's script settles; `finish` goes on until no actor is `open`.
   */
  state: 'open' | 'done' | 'cancelled'
  /** Where it stands, for whoever reads a failure. */
  at: string
}

/**
 * A tool call under way: `runTool` lists it only while its work runs, so `stopTool` can tell from
 * the list whether a stop took effect.
 */
interface Tool {
  turn: string
  abort: AbortController
}

export type World = ReturnType<typeof createWorld>

const DOWNLOAD_MS = 400

export function createWorld() {
  const faults: string[] = []
  const events: KernelQueueEvent[] = []
  const phases: string[] = []
  const actors: Actor[] = []
  const tools: Tool[] = []
  // A downloaded model is added here, so a later run with the same model is ready without asking.
  const modelsOnDisk = new Set(['shipped'])
  // Turns whose model is loading right now. `check` excuses them, since a turn that is asked
  // something during a load keeps its place until the load ends.
  const loadingTurns = new Set<string>()

  const clock = createTestClock()
  const { sleep, settle } = clock
  const machine = createMachine(clock, must)
  const { askUser, questions, swaps } = machine
  const orchestrator = createOrchestrator<TestRun>({
    gpu: machine.gpu,
    runner: { ...machine, prepareRunModels, artifactRunTag: ({ runId }) => ({ runId }) },
    events: {
      emitQueueEvent(event) {
        // The event is tested before it joins `events`. A turn that yielded earlier must come back
        // at position 1; an event without a position passes.
        must(
          event.action !== 'enqueued' || !happened(event.runKey, 'yielded') || (event.position ?? 1) === 1,
          `${event.runKey} goes first for the place it gave up`,
        )
        events.push(event)
      },
      emitArtifactPhase: ({ runId }, phase) => void phases.push(`${runId} ${phase}`),
    },
    warn: (message) => void faults.push(message),
    sleep,
  })
  const userWaits = createUserWaits(orchestrator)

  function must(holds: boolean, rule: string) {
    // A broken rule is noted instead of thrown, so the scenario runs on undisturbed and can
    // collect several faults.
    if (!holds) faults.push(`${rule} (at ${clock.now()} ms)`)
  }

  async function prepareRunModels(run: TestRun, options: RunModelsOptions): Promise<RunModelsOutcome> {
    await sleep(10)
    if (run.model === 'broken') return { state: 'failed', error: 'Required models are unavailable: no answer' }
    if (modelsOnDisk.has(run.model)) return { state: 'ready' }
    options.beforeAsking()
    // A panel run has no conversation key, so its question pauses no turn.
    const turn = options.conversationKey ?? undefined
    const question = `${turn ?? run.runId} needs ${run.model}`
    // Questions leave the list once answered, so this catches only two that are open together, as
    // when two parallel runs of one turn need the same model.
    must(!questions.some(({ name }) => name === question), 'a turn is asked for a model once')
    // A "no" ends as `declined` before any download; an aborted signal makes `askUser` reject
    // instead.
    if (!(await userWaits.awaitUser(turn, () => askUser(question, options.signal)))) return { state: 'declined' }
    await sleep(DOWNLOAD_MS)
    modelsOnDisk.add(run.model)
    return { state: 'ready' }
  }

  function act(name: string, queues: boolean, script: (actor: Actor) => Promise<'done' | 'cancelled'>): Actor {
    const actor: Actor = { name, queues, abort: new AbortController(), state: 'open', at: 'start' }
    actors.push(actor)
    // The script runs up to its first await before `act` returns. The actor is already listed by
    // then, so checks made during its submission can find it.
    script(actor).then(
      (state) => {
        actor.state = state
      },
      (error) => {
        // Every rejection ends the actor as cancelled, but one without a cancel is also a fault.
        actor.state = 'cancelled'
        must(actor.abort.signal.aborted, `${name} fails only when it is cancelled: ${error}`)
      },
    )
    return actor
  }

  function startTurn(kind: TurnKind, steps: Step[], name = `${kind}-${actors.length}`): Actor {
    const queues = kind !== 'cloud'
    const local = kind === 'chat' || kind === 'summary'
    return act(name, queues, async (actor) => {
      const { signal } = actor.abort
      // Serves the first load and, as `readyAgain`, each load after the turn took its place back.
      // Kinds without a local model return at once.
      const loadModel = async (ended: AbortSignal) => {
        if (!local) return
        loadingTurns.add(name)
        await machine.loadChat(ended).finally(() => loadingTurns.delete(name))
        must(orchestrator.turnQueueHolder() === name, 'a turn loads its model only while it holds the place')
      }

      async function play(step: Step, stopped: AbortSignal): Promise<void> {
        // Keeps a stopped turn or tool from starting its next step.
        stopped.throwIfAborted()
        actor.at = step.do
        if (step.do === 'model') {
          // An earlier question may have cost the turn its place, so each model call first asks
          // for it back. For a turn that never yielded this settles at once.
          await orchestrator.reclaimTurnPlace(name, stopped)
          must(
            !queues || orchestrator.turnQueueHolder() === name,
            'a turn calls its model only while it holds the place',
          )
          await (local ? machine.requestChat(step.ms, stopped, orchestrator.awaitChatWindow) : sleep(step.ms, stopped))
        } else if (step.do === 'together') {
          await Promise.all(step.steps.map((inner) => play(inner, stopped)))
        } else {
          // Steps inside a tool get the tool's signal, which fires for a stop of the tool or of
          // its whole turn.
          await runTool(name, stopped, async (signal) => {
            if (step.do === 'generate') await generate(step, name, signal)
            else if (step.do === 'ask') await userWaits.awaitUser(name, () => askUser(`${name} asks`, signal))
            else
              await orchestrator.runMediaRequest(
                async () => {
                  // Inner steps run one after the other under the tool's signal, so stopping the
                  // tool also ends what it delegated.
                  for (const inner of step.steps) await play(inner, signal)
                },
                { runKey: `${name}-media`, conversationKey: name, abortSignal: signal },
              )
          })
        }
      }

      try {
        // Run id and conversation key are both the actor's name, so the holder, events and waits
        // can all be compared with it. A summary gets no `pause` and therefore keeps its place
        // throughout.
        await orchestrator.submitTextRequest(
          {
            runId: name,
            conversationKey: name,
            needsGpu: local,
            joinsTurnQueue: queues,
            work: kind === 'summary' ? 'summary' : kind === 'agent' ? 'agent' : 'chat',
            ...((kind === 'chat' || kind === 'agent') && {
              pause: { onUserWait: () => {}, onRequeued: () => {}, readyAgain: loadModel },
            }),
          },
          signal,
        )
        await loadModel(signal)
        for (const step of steps) await play(step, signal)
        // A cancelled media run may settle without an error, so a turn cancelled during its last
        // step would otherwise count as done.
        signal.throwIfAborted()
        return 'done'
      } finally {
        // Also runs when the submission itself failed; the request is closed by then and the call
        // does nothing.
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
      // Swallows the error only if the tool alone was stopped. A stopped turn has to end, and a
      // failure without any stop has to reach `act` as a fault.
      if (turnStopped.aborted || !tool.abort.signal.aborted) throw error
    } finally {
      tools.splice(tools.indexOf(tool), 1)
    }
  }

  // Shared by all turns, so run ids stay unique: `chat-0-run-1` may be followed by
  // `agent-1-run-2`.
  let runCount = 0
  async function generate(step: Extract<Step, { do: 'generate' }>, conversationKey: string, signal: AbortSignal) {
    // `mayOnlyStopChat` finds a turn's runs by this `-run-` form; change both together.
    const runId = `${conversationKey}-run-${(runCount += 1)}`
    const cancel = () => orchestrator.cancelArtifactRun(runId)
    // Nothing is awaited between the abort test in `play` and this line, so no abort slips by
    // unheard.
    signal.addEventListener('abort', cancel)
    await orchestrator.submitArtifactRun({ ...step, runId, conversationKey, mode: 'imageGen' }, { queue: 'queue' })
    signal.removeEventListener('abort', cancel)
  }

  /** A run from the image panel. */
  function startPanelRun(
    run: Pick<TestRun, 'ms' | 'model' | 'keepModelsLoaded'>,
    name = `panel-${actors.length}`,
  ): Actor {
    return act(name, true, async ({ abort: { signal } }) => {
      signal.addEventListener('abort', () => orchestrator.cancelArtifactRun(name))
      const { state } = await orchestrator.submitArtifactRun({ ...run, runId: name, mode: 'imageGen' })
      // A cancelled run settles with a state rather than an error; any other state counts as done.
      return state === 'cancelled' ? 'cancelled' : 'done'
    })
  }

  async function pass(ms: number) {
    await clock.pass(ms, check)
  }

  /** What must hold whenever nothing but time or the user can change anything. */
  function check() {
    const holder = orchestrator.turnQueueHolder()
    must(
      !holder || !userWaits.isWaitingOnUser(holder) || loadingTurns.has(holder),
      'nobody holds the place while asked',
    )
    // In line is whoever's latest event carries a position, except the holder.
    const inLine = actors.filter(({ name }) => name !== holder && lastEvent(name)?.position !== undefined)
    must(inLine.length === 0 || holder !== null, 'nobody waits while the place is free')
    // Turns that yielded are left out: others rightly start while they are away.
    for (const waiting of inLine.filter(({ name }) => !happened(name, 'yielded'))) {
      // Suppose `chat-0`, `agent-1`, `cloud-2` and `chat-3` came in this order and `agent-1` still
      // waits: `cloud-2` may have started because it never queues, `chat-3` may not.
      const behind = actors.slice(actors.indexOf(waiting))
      must(!behind.some(({ name, queues }) => queues && happened(name, 'started')), `nobody overtakes ${waiting.name}`)
    }
  }

  function lastEvent(runKey: string) {
    return events.findLast((event) => event.runKey === runKey)
  }

  function happened(runKey: string, action: KernelQueueEvent['action']): boolean {
    return events.some((event) => event.runKey === runKey && event.action === action)
  }

  /** Cancels a turn or run; whatever it waits for must end before the event loop turns. */
  async function cancel(actor: Actor | undefined) {
    // Only the event loop turns here and the clock stands still, so a wait that ignores the signal
    // leaves the actor open and is noticed.
    actor?.abort.abort()
    await settle()
    if (actor?.state === 'open') mayOnlyStopChat(actor.name)
  }

  async function stopTool(tool: Tool | undefined) {
    tool?.abort.abort()
    await settle()
    if (tool && tools.includes(tool)) mayOnlyStopChat(tool.turn)
  }

  /** A stop of the chat servers is no wait: the run that asked for it lets it finish. */
  function mayOnlyStopChat(name: string) {
    // The latest media run to start. The name must match a panel run exactly or a turn's run by
    // prefix; the closing dash keeps `chat-1` from matching `chat-10-run-4`.
    const onGpu = events.findLast(({ kind, action }) => kind === 'artifact' && action === 'started')?.runKey
    must(
      machine.isStopping() && (onGpu === name || onGpu?.startsWith(`${name}-run-`) === true),
      `${name} ends at once when cancelled`,
    )
  }

  /** The old window's questions and media runs go with it. */
  function replaceWindow() {
    userWaits.clearRendererWaits()
    orchestrator.cancelAllArtifactRuns('The app window was replaced')
  }

  /** Answers what is still asked and lets time pass until everything has ended, which it must. */
  async function finish() {
    for (let rounds = 0; actors.some(({ state }) => state === 'open'); rounds += 1) {
      // Gives up after 201 rounds of 1000 ms each, and names each open actor with its last step.
      if (rounds > 200) {
        const waiting = actors.filter(({ state }) => state === 'open').map(({ name, at }) => `${name} (${at})`)
        faults.push(`these wait for ever: ${waiting.join(', ')}`)
        return
      }
      // One question per round, the oldest first, with a yes. Settling afterwards lets it leave
      // the list before `check` looks.
      questions[0]?.answer(true)
      await settle()
      check()
      await pass(1000)
    }
    // Leaves time for what follows the last actor's end, such as bringing the chat model back.
    await pass(1000)
    // Each stop of the chat servers needs its reload: two stops and one reload mean that media
    // still has the GPU.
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

  // The lists are the live ones, so a test sees them change as time passes.
  return {
    orchestrator,
    userWaits,
    startTurn,
    startPanelRun,
    cancel,
    stopTool,
    replaceWindow,
    pass,
    settle,
    check,
    finish,
    faults,
    events,
    phases,
    actors,
    tools,
    questions,
    swaps,
  }
}
