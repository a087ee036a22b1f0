import { beforeEach, expect, test } from 'vitest'
import type { MediaItem } from '../../../common/types/media.ts'
import type { ToolMediaView } from '../../parts/laterStores.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { standIn } from '../../testing/standIns.ts'
import { useMediaAgentRuns } from './mediaAgentRuns.ts'

const picture = { id: 'p', type: 'image', state: 'done', imageUrl: 'zmbx-media://media/p.png' } as MediaItem
let live: Record<string, ToolMediaView>
let runs: ReturnType<typeof useMediaAgentRuns>
beforeEach(() => {
  freshWindow()
  live = {}
  standIn({
    artifactRuns: {
      viewFor: (toolCallId) => live[toolCallId] ?? { items: [] },
      labelFor: ({ phase, progress }) => phase && `${phase} ${progress?.current ?? ''}`.trim(),
    },
  })
  runs = useMediaAgentRuns()
  runs.beginRun('call', 'A castle')
  runs.beginStep('call', { toolCallId: 'a', toolName: 'comfyUI', workflow: 'Draft Image', label: 'Starting…' })
})

/**
 * Start times are left out, since they differ from one test run to the next.
 */
const steps = () =>
  runs.run('call')!.steps.map(({ state, label, progress, media, error }) => ({ state, label, progress, media, error }))

test('a step tells what its own media run does, until it has ended', () => {
  live = {
    a: { items: [picture], phase: 'running', progress: { current: 5, max: 20 } },
    other: { items: [picture], phase: 'queued' },
  }
  // Progress is 5 of 20, so 0.25, and the media of 'other' stay out because steps are matched by
  // their tool call.
  expect(steps()).toEqual([
    { state: 'running', label: 'running 5', progress: 0.25, media: [picture], error: undefined },
  ])

  runs.endStep('call', { toolCallId: 'a' })
  // The step has already ended, so this second ending changes nothing. The first brought no media,
  // so the live picture is filled in, while the label falls back to the stored one.
  runs.endStep('call', { toolCallId: 'a', error: 'Too late' })
  expect(steps()).toEqual([
    { state: 'done', label: 'Starting…', progress: undefined, media: [picture], error: undefined },
  ])
})

test('a run that fails takes its open steps with it', () => {
  runs.endStep('call', { toolCallId: 'a', error: 'backend died' })
  runs.beginStep('call', { toolCallId: 'b', toolName: 'comfyUI', label: 'Starting…' })
  // Only 'b' is still open and turns to failed, without an error of its own; 'a' keeps the one it
  // had.
  runs.endRun('call', 'failed')
  expect([runs.run('call')!.state, ...steps().map(({ state, error }) => [state, error])]).toEqual([
    'failed',
    ['failed', 'backend died'],
    ['failed', undefined],
  ])
})

test('each stretch of planning has its own words', () => {
  const said = () => runs.run('call')!.narration
  runs.setPhase('call', 'planning')
  for (const word of ['Next, ', 'the moat.']) runs.appendNarration('call', word)
  // Setting the same phase again is no new stretch, so the words stay. They are emptied only on
  // the way back from 'running-tool'.
  runs.setPhase('call', 'planning')
  expect(said()).toBe('Next, the moat.')
  runs.setPhase('call', 'running-tool')
  expect(said()).toBe('Next, the moat.')
  runs.setPhase('call', 'planning')
  expect(said()).toBe('')
})

test('the twenty runs that began last are kept', () => {
  for (let run = 1; run < 20; run += 1) runs.beginRun(String(run), '')
  // Beginning a known id again moves it to the end with no steps. The order is then 1 to 19 and
  // 'call', twenty in all, so beginning '20' pushes out '1'.
  runs.beginRun('call', 'Again')
  runs.beginRun('20', '')
  expect([runs.run('1'), runs.run(undefined), runs.run('call')?.steps, runs.runs.length]).toEqual([null, null, [], 20])
})
