/*
 * Drives the orchestrator of a simulated world through turns, media runs and media requests, and
 * compares what comes out: settled promises, queue events, phases and GPU swaps. Every test gets a
 * fresh world. The helpers don't wait for what they submit; the results land in one shared list
 * while the test lets the world settle or time pass. Reading the queue events also empties them,
 * so a second look shows just what happened since the first.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { PauseReason } from '../../../common/types/lifecycle.ts'
import { createWorld, type TurnKind, type World } from './testing/world.ts'
import type { TextRequest } from './textRequests.ts'

let world: World
let orchestrator: World['orchestrator']
/** What became of the turns' and runs' promises, in order. */
let outcomes: string[]

beforeEach(() => {
  world = createWorld()
  orchestrator = world.orchestrator
  outcomes = []
})

/** Submits a turn that has the place until the test finishes it. */
function submit(runId: string, request: Partial<TextRequest> = {}, signal?: AbortSignal) {
  // Resolving means that the turn may run, not that it has ended; finishTextRequest does that. The
  // conversation key defaults to the run id, so one name serves for finishing the run and for
  // asking its user.
  orchestrator
    .submitTextRequest(
      {
        runId,
        conversationKey: runId,
        needsGpu: false,
        joinsTurnQueue: true,
        work: 'chat',
        ...request,
      },
      signal,
    )
    .then(
      () => outcomes.push(`${runId} runs`),
      (error) => outcomes.push(`${runId}: ${error.message}`),
    )
}

function generate(
  runId: string,
  run: { model?: string; ms?: number; conversationKey?: string; keepModelsLoaded?: boolean } = {},
) {
  // A run without a conversation takes a place of its own in the Turn Queue, as a panel's does.
  // One with a key counts as nested in that conversation's turn and takes none.
  const queue = run.conversationKey === undefined ? 'turn' : 'queue'
  void orchestrator
    .submitArtifactRun({ runId, mode: 'imageGen', ms: 1000, model: 'shipped', ...run }, { queue })
    .then(({ state, error }) => outcomes.push([runId, state, ...(error ? [error] : [])].join(' ')))
}

/** The queue events as lines: who, what, at which position, behind what kind of work. */
function story(): string[] {
  return world.events
    .splice(0)
    .map(({ runKey, action, position, holder }) =>
      [runKey, action, ...(position ? [position] : []), ...(holder ? [`behind ${holder}`] : [])].join(' '),
    )
}

test('members wait in line, move up when one ahead is withdrawn, and run one after another', async () => {
  const withdraw = new AbortController()
  submit('a', { work: 'agent' })
  submit('b')
  submit('c', {}, withdraw.signal)
  submit('d', { work: 'summary' })
  submit('cloud', { joinsTurnQueue: false })
  await world.settle()
  // c stands second in line, so only d moves up, from 3 to 2, and a stays the holder. When a
  // finishes, d becomes first behind b, whose work is chat.
  withdraw.abort()
  await world.settle()
  orchestrator.finishTextRequest('a')
  await world.settle()
  orchestrator.finishTextRequest('b')
  await world.settle()

  expect(story()).toEqual([
    'a enqueued',
    'b enqueued 1 behind agent',
    'c enqueued 2 behind agent',
    'd enqueued 3 behind agent',
    'cloud enqueued',
    'a started',
    'cloud started',
    'd moved 2 behind agent',
    'c finished',
    'd moved 1 behind chat',
    'a finished',
    'b started',
    'b finished',
    'd started',
  ])
  expect(outcomes).toEqual([
    'a runs',
    'cloud runs',
    'c: Cancelled while waiting in the Turn Queue.',
    'b runs',
    'd runs',
  ])
  expect(orchestrator.openTextRequests()).toEqual([
    { conversationKey: 'd', work: 'summary', state: 'running' },
    { conversationKey: 'cloud', work: 'chat', state: 'running' },
  ])
})

test('a turn that asks its user passes its place on, and takes it back first in line before its next model call', async () => {
  const told: unknown[] = []
  const pause = {
    onUserWait: (waiting: boolean, reason?: PauseReason) => void told.push(waiting ? reason?.summary : 'answered'),
    onRequeued: () => void told.push('requeued'),
    readyAgain: async () => void told.push('ready'),
  }
  submit('asking', { pause })
  submit('next')
  submit('last')
  await world.settle()
  story()

  // Two questions are open at once. The place is given up for the first; the second only changes
  // the reason that is told.
  const answerFirst = orchestrator.beginUserWait('asking', { kind: 'question', summary: 'first' })
  const answerSecond = orchestrator.beginUserWait('asking', { kind: 'question', summary: 'second' })
  await world.settle()
  answerSecond()
  // Answering the same question twice counts once. The first question is still open, so its
  // summary is told again, and the reclaim below doesn't join the line until answerFirst is
  // called.
  answerSecond()
  const reclaimed = orchestrator.reclaimTurnPlace('asking').then(() => told.push('goes on'))
  await world.settle()
  answerFirst()
  await world.settle()
  orchestrator.finishTextRequest('next')
  await reclaimed

  expect(told).toEqual(['first', 'second', 'first', 'answered', 'requeued', 'ready', 'goes on'])
  expect(story()).toEqual([
    'asking yielded',
    'last moved 1 behind chat',
    'next started',
    'asking enqueued 1 behind chat',
    'last moved 2 behind chat',
    'last moved 1 behind chat',
    'next finished',
    'asking reclaimed',
  ])
})

test('work without the model keeps nobody waiting who needs it, unless it is short', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const pause = { onUserWait() {}, onRequeued() {}, readyAgain: async () => {} }
  submit('builds', { pause })
  submit('next')
  await world.settle()
  // Work that ends at once leaves the place alone; otherwise next would already hold it at the
  // first check below.
  await orchestrator.withoutModel('builds', async () => {})
  const built = Promise.withResolvers<void>()
  const building = orchestrator.withoutModel('builds', () => built.promise)
  // The place changes hands 10 seconds into the work: after 9000 ms builds still has it, after
  // 1000 more next does.
  vi.advanceTimersByTime(9000)
  expect(orchestrator.turnQueueHolder()).toBe('builds')
  vi.advanceTimersByTime(1000)
  expect(orchestrator.turnQueueHolder()).toBe('next')
  built.resolve()
  await building
  orchestrator.finishTextRequest('next')
  await orchestrator.reclaimTurnPlace('builds')
  expect(orchestrator.turnQueueHolder()).toBe('builds')
})

test('work that goes on after its turn was stopped doesn’t cost the next turn its place', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const pause = { onUserWait() {}, onRequeued() {}, readyAgain: async () => {} }
  submit('stopped', { pause, conversationKey: 'chat' })
  await world.settle()
  // This work outlives its turn, and its 10 seconds run out while the next turn of the same
  // conversation has the place. Both turns share the key chat, so the key alone can't tell whose
  // place is to be given up.
  void orchestrator.withoutModel('chat', () => new Promise(() => {}))
  orchestrator.finishTextRequest('stopped')
  submit('next', { pause, conversationKey: 'chat' })
  await world.settle()
  vi.advanceTimersByTime(10_000)
  expect(orchestrator.turnQueueHolder()).toBe('next')
})

test('a turn that cannot pause keeps its place while its user is asked', async () => {
  submit('a')
  submit('b')
  await world.settle()
  // Submitted without pause callbacks, a can't be told to wait or to get ready again, so b stays
  // in line.
  orchestrator.beginUserWait('a', { kind: 'question' })
  await world.settle()
  expect({ outcomes, holder: orchestrator.turnQueueHolder() }).toEqual({ outcomes: ['a runs'], holder: 'a' })
})

test('a second request of an open turn is refused and changes nothing', async () => {
  submit('a')
  submit('a')
  await world.settle()
  expect(outcomes).toEqual(['a: Text request a is already occupying the queue', 'a runs'])
  expect(orchestrator.turnQueueHolder()).toBe('a')
})

test('a cancelled reclaim ends at once and never loads the model', async () => {
  const cancel = new AbortController()
  // Getting ready would reject with 'loaded', so the cancellation message expected below also
  // proves that readyAgain wasn't what ended the reclaim.
  submit('a', {
    pause: { onUserWait: () => {}, onRequeued: () => {}, readyAgain: () => Promise.reject(new Error('loaded')) },
  })
  await world.settle()
  orchestrator.beginUserWait('a')
  const reclaim = orchestrator.reclaimTurnPlace('a', cancel.signal)
  cancel.abort()
  await expect(reclaim).rejects.toThrow('Cancelled while waiting in the Turn Queue.')
  orchestrator.finishTextRequest('a')
  expect(orchestrator.textRequestsOpen()).toBe(0)
})

test('a burst of media runs costs one swap, and chat work waits until the GPU is back', async () => {
  // Both runs are members of the Turn Queue, so two isn't parked when one ends. The single swap
  // depends on execute giving up the place before advance decides whether to return the GPU: two
  // has the place by then.
  generate('one')
  generate('two')
  await world.pass(100)
  const cancel = new AbortController()
  submit('chat', { needsGpu: true, joinsTurnQueue: false })
  submit('cancelled', { needsGpu: true, joinsTurnQueue: false }, cancel.signal)
  cancel.abort()
  // After 2500 ms in all the reload is counted, but chat hasn't been let in yet; that takes up to
  // 250 ms more.
  await world.pass(2400)
  expect({ outcomes, swaps: world.swaps }).toEqual({
    outcomes: ['cancelled: Cancelled while waiting for the chat GPU window.', 'one completed', 'two completed'],
    swaps: { stops: 1, reloads: 1 },
  })
  await world.pass(250)
  expect(outcomes.at(-1)).toBe('chat runs')
})

test('a run that keeps models loaded swaps nothing, but still returns the GPU that one before it took', async () => {
  generate('alone', { keepModelsLoaded: true })
  await world.pass(1100)
  expect(world.swaps).toEqual({ stops: 0, reloads: 0 })
  // Both runs belong to one conversation and skip the Turn Queue, so behind is parked while
  // swapped runs. It acquires nothing itself, but the owner is still media when it ends, which
  // lets releaseFromMedia start the one reload. After alone the owner was chat, and the release
  // did nothing.
  generate('swapped', { conversationKey: 'cloud' })
  generate('behind', { conversationKey: 'cloud', keepModelsLoaded: true })
  await world.pass(3000)
  expect({ outcomes, swaps: world.swaps }).toEqual({
    outcomes: ['alone completed', 'swapped completed', 'behind completed'],
    swaps: { stops: 1, reloads: 1 },
  })
})

test('a panel run with missing models asks at once, passes its place on meanwhile and runs before those that waited', async () => {
  generate('asks', { model: 'painter' })
  // Within these 20 ms the model check reaches its question. The place was free, so asks took it
  // without being reported as waiting, and its first event is the yield.
  await world.pass(20)
  submit('chat')
  submit('late')
  await world.settle()
  world.questions[0]?.answer(true)
  // The model gets ready while chat still has the place, so asks is back in line, ahead of late,
  // before chat ends.
  await world.pass(500)
  orchestrator.finishTextRequest('chat')
  await world.pass(1400)

  expect(story()).toEqual([
    'asks yielded',
    'chat enqueued',
    'late enqueued 1 behind chat',
    'chat started',
    'asks enqueued 1 behind chat',
    'late moved 2 behind chat',
    'late moved 1 behind generation',
    'chat finished',
    'asks reclaimed',
    'asks started',
    'asks finished',
    'late started',
  ])
  expect(world.phases).toEqual(['asks queued'])
})

test.for([
  {
    what: 'the user declines',
    run: { model: 'painter' },
    act: () => world.questions[0]?.answer(false),
    outcome: 'run cancelled Generation cancelled.',
    phases: ['run queued', 'run cancelled'],
  },
  {
    what: 'it is cancelled while its user is asked',
    run: { model: 'painter' },
    act: () => orchestrator.cancelArtifactRun('run'),
    outcome: 'run cancelled Generation cancelled.',
    phases: ['run queued', 'run cancelled'],
  },
  {
    what: 'it is cancelled in line',
    run: {},
    // Even a model check that came back ready doesn't admit the run, as submitArtifactRun looks at
    // the signal first.
    act: () => orchestrator.cancelArtifactRun('run'),
    outcome: 'run cancelled Generation cancelled.',
    phases: ['run queued', 'run cancelled'],
  },
  {
    what: 'the check of its models fails',
    run: { model: 'broken' },
    // Nothing has to act: the failed check aborts the wait in line itself, and its error is kept
    // instead of the cancellation text.
    act: () => {},
    outcome: 'run failed Required models are unavailable: no answer',
    phases: ['run queued', 'run failed'],
  },
  {
    what: 'the window is replaced',
    run: {},
    // The reason is told only of runs parked in the artifact queue. This one still waits in the
    // Turn Queue and ends with the general text.
    act: () => orchestrator.cancelAllArtifactRuns('The app window was replaced'),
    outcome: 'run cancelled Generation cancelled.',
    phases: ['run queued', 'run cancelled'],
  },
])('a run that waits in line ends without touching the GPU when $what', async ({ run, act, outcome, phases }) => {
  submit('holder')
  generate('run', run)
  submit('behind')
  await world.pass(20)
  act()
  await world.settle()
  expect({ outcomes, phases: world.phases, swaps: world.swaps, questions: world.questions }).toEqual({
    outcomes: ['holder runs', outcome],
    phases,
    swaps: { stops: 0, reloads: 0 },
    questions: [],
  })
  // behind moves from 2 to 1 once the run has left, so no entry of the run stays in line.
  expect(story().filter((line) => line.startsWith('behind'))).toEqual([
    'behind enqueued 2 behind chat',
    'behind moved 1 behind chat',
  ])
  expect(orchestrator.artifactWorkOpen()).toBe(false)
})

test('a turn whose run had to ask holds its place again before the run starts, and loads its model once', async () => {
  const told: unknown[] = []
  const pause = {
    onUserWait: (waiting: boolean) => void told.push(waiting ? 'asked' : 'answered'),
    onRequeued: () => void told.push('requeued'),
    onHolding: () => void told.push('holding'),
    readyAgain: async () => void told.push('ready'),
  }
  submit('asking', { pause })
  submit('next')
  await world.settle()
  generate('run', { model: 'painter', conversationKey: 'asking' })
  await world.pass(20)
  world.questions[0]?.answer(true)
  await world.pass(500)
  expect(outcomes).toEqual(['asking runs', 'next runs'])
  orchestrator.finishTextRequest('next')
  await world.pass(1500)
  // Two reclaims at once share one load: ready is told a single time, after holding, which comes
  // when the turn has its place back for the media run.
  await Promise.all([orchestrator.reclaimTurnPlace('asking'), orchestrator.reclaimTurnPlace('asking')])
  expect([told, outcomes.at(-1)]).toEqual([['asked', 'answered', 'requeued', 'holding', 'ready'], 'run completed'])
})

test('a run that is cancelled while its models are looked for asks nobody', async () => {
  submit('turn', { pause: { onUserWait: () => {}, onRequeued: () => {}, readyAgain: async () => {} } })
  await world.settle()
  generate('run', { model: 'painter', conversationKey: 'turn' })
  // The run is registered before its first wait, so this cancel finds it. The check looks at the
  // signal before it asks for models, hence turn doesn't yield and only the run's end is reported.
  orchestrator.cancelArtifactRun('run')
  await world.pass(20)
  expect(story()).toEqual(['turn enqueued', 'turn started', 'run finished'])
})

test('cancelling everything settles parked runs with the reason and returns the GPU once', async () => {
  generate('acquiring', { conversationKey: 'cloud' })
  generate('parked', { conversationKey: 'cloud' })
  await world.pass(100)
  expect(orchestrator.openArtifactRuns()).toEqual([
    { mode: 'imageGen', executing: true },
    { mode: 'imageGen', executing: false },
  ])
  // parked settles at once with the reason. Stopping the chat servers isn't interrupted, so
  // acquiring settles later, with the general text, and as the last run it returns the GPU.
  orchestrator.cancelAllArtifactRuns('The app window was replaced')
  await world.settle()
  expect(outcomes).toEqual(['parked cancelled The app window was replaced'])
  await world.pass(1000)
  expect({ outcomes: outcomes.slice(1), swaps: world.swaps, open: orchestrator.artifactWorkOpen() }).toEqual({
    outcomes: ['acquiring cancelled Generation cancelled.'],
    swaps: { stops: 1, reloads: 1 },
    open: false,
  })
})

test('a run with the id of one that is open is refused and leaves that one alone', async () => {
  generate('run')
  generate('run')
  await world.pass(1500)
  expect(outcomes).toEqual(['run failed Media run run is already open', 'run completed'])
})

test('a media request that is withdrawn from the lane never runs', async () => {
  const cancel = new AbortController()
  const first = Promise.withResolvers<string>()
  const requests = [
    orchestrator.runMediaRequest(() => first.promise, { runKey: 'first' }),
    orchestrator.runMediaRequest(async () => 'never', { runKey: 'second', abortSignal: cancel.signal }),
  ]
  await world.settle()
  // first has no conversation and so blocks the lane. second leaves the waiting list in the
  // finally block, which reports it finished without a start.
  cancel.abort()
  await expect(requests[1]).rejects.toThrow('Cancelled while waiting for the media request lane.')
  first.resolve('done')
  expect(await requests[0]).toBe('done')
  expect(story()).toEqual(['first enqueued', 'second enqueued', 'first started', 'second finished', 'first finished'])
})

// Two ways in which two turns could wait for each other for ever.

test("a cloud chat's media run does not wait for a turn whose own media run is parked behind it", async () => {
  world.startTurn(
    'chat',
    [
      { do: 'model', ms: 1000 },
      { do: 'generate', ms: 100, model: 'shipped' },
    ],
    'local',
  )
  // At 300 ms the chat is still in its 1000 ms model step, so the cloud's run is admitted first
  // and waits for the model to be free. The chat's own run then parks behind it. Counting that
  // chat as using the model would leave each waiting for the other.
  await world.pass(300)
  world.startTurn('cloud', [{ do: 'generate', ms: 100, model: 'shipped' }], 'cloud')
  await world.finish()
  expect(world.faults).toEqual([])
})

test.each<TurnKind>(['chat', 'cloud'])(
  'a %s turn whose user is asked does not keep the next from the media specialist',
  async (kind) => {
    const delegate = (model: string) => [
      { do: 'delegate' as const, steps: [{ do: 'generate' as const, ms: 100, model }] },
    ]
    world.startTurn(kind, delegate('painter'), 'asking')
    world.startTurn('chat', delegate('shipped'), 'next')
    await world.pass(5000)
    // asking still waits for its answer, yet next has gone through the lane. This needs a turn
    // without a place to block nobody there, whether it is a chat that gave its place up or a
    // cloud turn.
    expect(world.actors.map(({ name, state }) => `${name} ${state}`)).toEqual(['asking open', 'next done'])
    await world.finish()
    expect(world.faults).toEqual([])
  },
)
