/*
 * Drives the image panel's store from outside: a faked host emits kernel events or hands over a
 * snapshot at start, and the tests read what the panel then shows. Runs are told apart by id and
 * owner, so most tests turn on whether an event comes from a run that the panel has tracked or
 * from one that a chat's tool began.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import type { ArtifactRunSnapshot } from '../../../common/types/kernel.ts'
import type { ArtifactPhase } from '../../../common/types/lifecycle.ts'
import type { ImageMediaItem } from '../../../common/types/media.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { kernelSnapshot } from '../../testing/hostApi.ts'
import { useImageGenerationPresets } from './imageGeneration.ts'

// A finished picture makes the store ask for a small version of it, which these tests don't need.
vi.mock(import('../../lib/media/makeSmallPicture.ts'), () => ({ makeSmallPicture: async () => undefined }))

beforeEach(() => vi.spyOn(console, 'warn').mockImplementation(() => {}))

const picture = (id: string, state: ImageMediaItem['state'] = 'queued'): ImageMediaItem => ({
  ...{ id, state, type: 'image', mode: 'imageGen', settings: {} },
  imageUrl: state === 'done' ? `zmbx-media://media/${id}.png` : '',
})

/**
 * The host has to be faked before the store is set up, and the promises flushed after `init`, so
 * that a run in the snapshot is already adopted when a test begins.
 */
async function open(activeArtifactRun: ArtifactRunSnapshot | null = null, items: ImageMediaItem[] = []) {
  const host = freshWindow({
    'mediaItems:bootstrap': () => ({ status: 'ok', items }),
    'mediaItems:save': () => ({ success: true }),
    getComfyUIModels: () => [],
    'artifact:cancel': () => {},
    'kernel:getSnapshot': () => kernelSnapshot({ activeArtifactRun }),
  })
  const panel = useImageGenerationPresets()
  await panel.init()
  await flushPromises()
  const shown = () => panel.generatedImages.map(({ id, state }) => `${id} ${state}`)
  return { host, panel, shown }
}

/**
 * It has no owner, so the panel follows it only after `trackArtifactRun`; the tool as owner of the
 * other keeps that one from being adopted.
 */
const own = { runId: 'own', origin: 'renderer' } as const
const chats = { runId: 'chat', origin: 'renderer', owner: { kind: 'tool', toolCallId: 'call' } } as const

// The chat's failure leaves `lastError` at null, and its unfinished 'b' is dropped while 'c' goes
// into the gallery. When the own run fails, the coded message wins over the plain error text, and
// only the unfinished 'a' turns to failed.
test('the panel follows its own runs; of those of a chat it only takes what is finished', async () => {
  const { host, panel, shown } = await open()
  panel.trackArtifactRun('own')
  panel.updateImage(picture('a'))
  host.emit({ type: 'artifact-phase', phase: 'running', progress: { current: 3, max: 4 }, ...own })
  host.emit({ type: 'artifact-phase', phase: 'failed', error: 'No memory', ...chats })
  host.emit({ type: 'artifact-item', item: picture('b', 'generating'), ...chats })
  host.emit({ type: 'artifact-item', item: picture('c', 'done'), ...chats })
  expect([panel.processing, panel.stepText, panel.progress, panel.lastError]).toEqual([
    true,
    'Generating 3/4',
    0.75,
    null,
  ])
  expect(shown()).toEqual(['a queued', 'c done'])
  const coded = { code: 'media/inputs-missing', values: { names: 'Face' } } as const
  host.emit({ type: 'artifact-phase', phase: 'failed', error: 'In English', coded, ...own })
  expect([panel.processing, panel.currentState, panel.lastError, shown()]).toEqual([
    false,
    'error',
    'Missing required image inputs: Face',
    ['a failed', 'c done'],
  ])
})

// A `running` without steps keeps the last text, here 4/4. Only `loading-components` empties it,
// so the next `running` without steps has nothing old to show.
test('the steps of a picture end with it, whatever the next one of the batch does first', async () => {
  const { host, panel } = await open()
  panel.trackArtifactRun('own')
  const phase = (name: ArtifactPhase, current?: number) =>
    host.emit({
      ...{ type: 'artifact-phase', phase: name, ...own },
      ...(current !== undefined && { progress: { current, max: 4 } }),
    })
  phase('running', 4)
  phase('running')
  expect(panel.stepText).toBe('Generating 4/4')
  phase('loading-components')
  phase('running')
  expect(panel.stepText).toBe('')
})

// Nothing went through `generate`, so there is no own request to abort and the stop cancels each
// tracked id instead. The panel settles without waiting for a `cancelled` phase.
test('a stop cancels the runs of the panel, and nobody else’s', async () => {
  const { host, panel, shown } = await open()
  panel.trackArtifactRun('own')
  panel.updateImage(picture('a'))
  panel.updateImage(picture('b', 'done'))
  host.emit({ type: 'artifact-phase', phase: 'loading-model', ...own })
  await panel.stopGeneration()
  expect(host.callsOf('artifact:cancel')).toEqual([['own']])
  expect([panel.processing, panel.stopping, shown()]).toEqual([false, false, ['a stopped', 'b done']])
})

// Being marked as the panel's is enough here, as a new window has tracked nothing yet. With no
// selection so far, the last item that isn't queued is taken: 'b', not 'c'.
test('a window that was loaded anew goes on with the run that it had begun, and shows what it is making', async () => {
  const stored = picture('a', 'done')
  const { panel, shown } = await open(
    {
      ...{ runId: 'own', mode: 'imageGen', workflow: 'Draft Image', origin: 'renderer', owner: { kind: 'panel' } },
      phase: 'running',
      progress: { current: 1, max: 2 },
      items: [stored, picture('b', 'generating'), picture('c')],
    } as ArtifactRunSnapshot,
    [stored],
  )
  expect([panel.processing, panel.stepText, shown()]).toEqual([
    true,
    'Generating 1/2',
    ['a done', 'b generating', 'c queued'],
  ])
  expect(panel.selectedGeneratedImageId).toBe('b')
})

test('a window that was loaded anew leaves the run of a chat to the chat', async () => {
  const stored = picture('a', 'done')
  const run = { ...chats, mode: 'imageGen', workflow: 'Draft Image', phase: 'running' } as const
  const { panel } = await open({ ...run, items: [stored, picture('b', 'generating')] }, [stored])
  expect(panel.processing).toBe(false)
})

/**
 * The phase that ends a run, by the state in which its picture ends.
 */
const PHASES = { done: 'completed', failed: 'failed', stopped: 'cancelled' } as const

test('whoever goes elsewhere while a picture is made finds it on coming back, or its failure', async () => {
  const { host, panel } = await open()
  const seen: (string | null)[] = []
  for (const [id, end] of [
    ['first', 'done'],
    ['next', 'done'],
    ['late', 'failed'],
    ['stopped', 'stopped'],
  ] as const) {
    // Needed in each round, since the phase that ends a run also stops the tracking of its id.
    panel.trackArtifactRun('own')
    panel.updateImage(picture(id))
    // The failed picture gets no event of its own: the failed phase has to mark the queued
    // placeholder and select it.
    if (end !== 'failed') host.emit({ type: 'artifact-item', item: picture(id, end), ...own })
    host.emit({ type: 'artifact-phase', phase: PHASES[end], ...own })
    seen.push(panel.selectedGeneratedImageId)
  }
  host.emit({ type: 'artifact-item', item: picture('of a chat', 'done'), ...chats })
  // One that was stopped before it began leaves the last picture where it is.
  expect([...seen, panel.selectedGeneratedImageId]).toEqual(['first', 'next', 'late', 'late', 'late'])
})
