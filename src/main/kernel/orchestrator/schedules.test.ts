/**
 * Turns, media runs, questions, cancels and window replacements in random order, on a clock that stands still between
 * the moves. A failing schedule is printed with its seed, shrunk to the few moves that matter.
 * SCHEDULES=100000 runs that many; SCHEDULES_SEED repeats a run.
 */
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { createWorld, type Step, type TurnKind, type World } from './testing/world.ts'

/**
 * `which` is a number and not a name, because nobody knows beforehand who will be open by then.
 * `pick` wraps it onto the list as it stands when the move is made, so a move still fits after
 * shrinking has dropped others before it.
 */
type Move =
  | { move: 'turn'; kind: TurnKind; steps: Step[] }
  | { move: 'panel'; ms: number; model: string; keepModelsLoaded: boolean }
  | { move: 'answer'; which: number; yes: boolean }
  | { move: 'cancel'; which: number }
  | { move: 'stopTool'; which: number }
  | { move: 'replaceWindow' }
  | { move: 'pass'; ms: number }

const SCHEDULES = Number(process.env.SCHEDULES ?? 10_000)
const SEED = process.env.SCHEDULES_SEED

/**
 * `shipped` is on disk from the start, `painter` and `animator` must first be asked for and
 * downloaded, and `broken` fails while its models are prepared. One run in four may share the GPU
 * with the chat model.
 */
const media = {
  ms: fc.constantFrom(50, 300, 1000, 2500),
  model: fc.constantFrom('shipped', 'painter', 'animator', 'broken'),
  keepModelsLoaded: fc.constantFrom(false, false, false, true),
}
const which = fc.nat(5)
const callModel = fc.record({ do: fc.constant('model' as const), ms: media.ms })
const generate = fc.record({ do: fc.constant('generate' as const), ...media })
const ask = fc.constant({ do: 'ask' as const })
const delegate = fc.record({
  do: fc.constant('delegate' as const),
  steps: fc.array(fc.oneof(callModel, generate), { minLength: 1, maxLength: 3 }),
})
/**
 * At least two steps, so that something does run side by side. No model call stands here directly,
 * but a `delegate` can bring one in.
 */
const together = fc.record({
  do: fc.constant('together' as const),
  steps: fc.array(fc.oneof(generate, ask, delegate), { minLength: 2, maxLength: 3 }),
})
const turn = fc.record({
  move: fc.constant('turn' as const),
  kind: fc.constantFrom<TurnKind>('chat', 'chat', 'chat', 'agent', 'cloud', 'cloud'),
  steps: fc.array(fc.oneof(callModel, generate, ask, delegate, together), { minLength: 1, maxLength: 4 }),
})
/**
 * With no step at all, a summary still queues, loads the chat model and ends.
 */
const summary = fc.record({
  move: fc.constant('turn' as const),
  kind: fc.constant('summary' as const),
  steps: fc.array(callModel, { maxLength: 1 }),
})
/**
 * The weights add up to 20, so about every fourth move is a turn and every fourth lets time pass.
 * A pass of 260 ms from rest ends after a model load (200) but within a stop of the chat servers
 * (300).
 */
const schedule: fc.Arbitrary<Move[]> = fc.array(
  fc.oneof(
    { weight: 5, arbitrary: turn },
    { weight: 1, arbitrary: summary },
    { weight: 2, arbitrary: fc.record({ move: fc.constant('panel' as const), ...media }) },
    {
      weight: 4,
      arbitrary: fc.record({ move: fc.constant('answer' as const), which, yes: fc.constantFrom(true, true, false) }),
    },
    { weight: 2, arbitrary: fc.record({ move: fc.constantFrom('cancel' as const, 'stopTool' as const), which }) },
    { weight: 1, arbitrary: fc.constant({ move: 'replaceWindow' as const }) },
    {
      weight: 5,
      arbitrary: fc.record({ move: fc.constant('pass' as const), ms: fc.constantFrom(20, 260, 900, 4000) }),
    },
  ),
  { minLength: 2, maxLength: 16 },
)

async function make(world: World, move: Move) {
  switch (move.move) {
    // Turns and panel runs are started and not awaited. They go on while the next moves are made,
    // which is what lets them meet.
    case 'turn':
      return void world.startTurn(move.kind, move.steps)
    case 'panel':
      return void world.startPanelRun(move)
    case 'answer':
      return pick(world.questions, move.which)?.answer(move.yes)
    case 'cancel':
      // Only open actors are offered, so that a cancel is not spent on one that has ended.
      return world.cancel(
        pick(
          world.actors.filter(({ state }) => state === 'open'),
          move.which,
        ),
      )
    case 'stopTool':
      return world.stopTool(pick(world.tools, move.which))
    case 'replaceWindow':
      return world.replaceWindow()
    case 'pass':
      return world.pass(move.ms)
  }
}

/**
 * With 3 items, 5 picks index 2. An empty list gives nothing, and the move then does nothing.
 */
function pick<Item>(items: Item[], which: number): Item | undefined {
  return items[which % Math.max(1, items.length)]
}

test('no order of events makes two turns wait for each other, or breaks a rule on the way', async () => {
  await fc.assert(
    fc.asyncProperty(schedule, async (moves) => {
      const world = createWorld()
      for (const move of moves) {
        await make(world, move)
        // The rules in `check` hold only once all work that needs no time has run, so the world
        // settles first.
        await world.settle()
        world.check()
      }
      await world.finish()
      expect(world.faults).toEqual([])
    }),
    { numRuns: SCHEDULES, ...(SEED !== undefined && { seed: Number(SEED) }) },
  )
}, 3_600_000)
