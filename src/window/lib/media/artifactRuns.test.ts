/*
 * Folds short lists of events into a state, starting from the empty one, and checks what the cards
 * of tool calls would read from it. The helpers build owners, items and phase events with only the
 * fields that matter here. Since every step answers a new state, a test can go on from an earlier
 * one, as the second does with `done`.
 */
import { expect, test } from 'vitest'
import type { ArtifactRunSnapshot } from '../../../common/types/kernel.ts'
import type { ArtifactPhase } from '../../../common/types/lifecycle.ts'
import type { MediaItem } from '../../../common/types/media.ts'
import {
  applyArtifactEvent,
  applyArtifactSnapshot,
  artifactPhaseLabel,
  emptyArtifactRuns,
  runsOwnedBy,
  toolMediaView,
  type ArtifactRunEvent,
} from './artifactRuns.ts'

const tool = (toolCallId: string, parentToolCallId?: string) =>
  ({ kind: 'tool', toolCallId, parentToolCallId }) as const
/**
 * Has an address by default, because `toolMediaView` leaves out items without one.
 */
const item = (id: string, fields: object = {}) =>
  ({ id, type: 'image', state: 'done', mode: 'imageGen', imageUrl: `${id}.png`, settings: {}, ...fields }) as MediaItem

const fold = (...events: ArtifactRunEvent[]) => events.reduce(applyArtifactEvent, emptyArtifactRuns())
const phase = (runId: string, name: ArtifactPhase, more: object = {}): ArtifactRunEvent => ({
  type: 'artifact-phase',
  runId,
  phase: name,
  ...more,
})

test('each call shows its own runs in the order in which they began, and the one that runs before those that wait', () => {
  // Run 1 gets order 0 and run 2 order 1, so "x" stands before "y" for the parent although "y"
  // arrived first. The failed "z" is left out, and "late" owns nothing, since a run keeps the
  // first owner that was named.
  const state = fold(
    phase('1', 'queued', { owner: tool('a', 'parent') }),
    phase('2', 'running', { owner: tool('b', 'parent'), progress: { current: 5, max: 6 } }),
    { type: 'artifact-item', runId: '2', item: item('y') },
    { type: 'artifact-item', runId: '1', item: item('x') },
    { type: 'artifact-item', runId: '1', item: item('z', { state: 'failed' }) },
    phase('1', 'queued', { owner: tool('late') }),
    phase('3', 'running', { owner: { kind: 'panel' } }),
  )
  const view = (id: string) => {
    const { items, processing, phase: now, progress } = toolMediaView(runsOwnedBy(state, id))
    return [items.map(({ id: name }) => name), processing, now, progress?.current]
  }
  // The parent sees both runs: 1 comes first but is queued, so the phase and the progress are
  // those of run 2.
  expect([view('a'), view('b'), view('parent'), view('late')]).toEqual([
    [['x'], true, 'queued', undefined],
    [['y'], true, 'running', 5],
    [['x', 'y'], true, 'running', 5],
    [[], false, undefined, undefined],
  ])
})

test('progress belongs to the running phase; an error stays until a snapshot says that there is none', () => {
  const running = fold(
    phase('1', 'running', { progress: { current: 1, max: 4 }, error: 'slow' }),
    phase('1', 'running'),
  )
  // The second event names neither progress nor error, so both are carried over.
  expect(running.runs.get('1')).toMatchObject({ progress: { current: 1, max: 4 }, error: 'slow' })
  const done = applyArtifactEvent(running, { type: 'artifact-done', runId: '1', state: 'failed' })
  expect(done.runs.get('1')).toMatchObject({ phase: 'failed', progress: undefined, error: 'slow' })
  const snapshot: ArtifactRunSnapshot = { runId: '1', mode: 'video', workflow: 'Film', phase: 'running', items: [] }
  expect(applyArtifactSnapshot(done, snapshot).runs.get('1')).toMatchObject({ phase: 'running', error: undefined })
  // Without a snapshot the very same object comes back, not a copy.
  expect(applyArtifactSnapshot(done, null)).toBe(done)
})

test('of the runs that have ended, fifty stay', () => {
  const ids = Array.from({ length: 52 }, (_, index) => String(index))
  const state = fold(phase('open', 'running'), ...ids.map((id) => phase(id, 'completed')))
  // With 52 ended runs and a limit of 50, "0" and "1" go. The open run is older than both, but
  // only ended ones are counted and dropped.
  expect([...state.runs.keys()]).toEqual(['open', ...ids.slice(2)])
})

test('a phase is told as long as there is something to wait for', () => {
  expect([
    artifactPhaseLabel('running', { current: 5, max: 6 }),
    artifactPhaseLabel('running'),
    artifactPhaseLabel('queued'),
    artifactPhaseLabel('completed'),
  ]).toEqual(['Generating 5/6', 'Generating', 'Waiting for the previous generation', undefined])
})
