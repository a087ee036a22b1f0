import { expect, test, vi } from 'vitest'
import type { ArtifactRunPayload, ArtifactRunResult } from '../../../common/types/media.ts'
import { ComfyUiPresetSchema, type ComfyUiPreset } from '../../../common/types/preset.ts'
import { createMediaTool, type InProcessComfyRequest } from './mediaTool.ts'

/**
 * The order of the settings matters, as the tests below compare inputs by position: an optional
 * model without a default, a picture that can't be changed, and the one picture that an edit can
 * fill.
 */
const preset = ComfyUiPresetSchema.parse({
  type: 'comfy',
  backend: 'comfyui',
  name: 'Paint',
  comfyUiApiWorkflow: {},
  variants: [{ name: 'Standard' }, { name: 'Very Fast' }],
  settings: [
    {
      type: 'model',
      modelType: 'lora',
      label: 'L',
      displayed: true,
      modifiable: true,
      optional: true,
      nodeTitle: 'L',
      nodeInput: 'x',
    },
    { type: 'image', label: 'Fixed', displayed: true, modifiable: false, nodeTitle: 'F', nodeInput: 'x' },
    { type: 'image', label: 'Source', displayed: true, modifiable: true, nodeTitle: 'S', nodeInput: 'x' },
  ],
} satisfies Partial<ComfyUiPreset>)

function tool(result: ArtifactRunResult = { state: 'completed', items: [] }) {
  const submitted = vi.fn<(run: ArtifactRunPayload, options: object) => Promise<ArtifactRunResult>>(async () => result)
  const cancelled = vi.fn()
  const run = createMediaTool({
    offeredPreset: async (name) => (name === 'Paint' ? preset : undefined),
    submitArtifactRun: submitted,
    cancelArtifactRun: cancelled,
  })
  // `args` is spread after the default workflow, so that a test can take the default away with
  // `defaultWorkflow: null`.
  const call = (args: Record<string, unknown>, more: Partial<InProcessComfyRequest> = {}) =>
    run({ kind: 'create', origin: 'agent', args: { defaultWorkflow: 'Paint', ...args }, ...more })
  // `sent` reads the last submission, so it fails unless a call has got that far.
  return { call, submitted, cancelled, sent: () => submitted.mock.lastCall![0] }
}

// Megapixels "9" takes the largest square on offer, as the nearest to 9; ratio "7/5" has no sizes
// and falls back to 512 x 512. "large" has no width and height to split. A batch of 2.7 is cut to
// 2, and 0 is raised to 1.
test.each([
  [{}, { width: 512, height: 512 }],
  [
    { aspectRatio: '16/9', megapixels: '1.0' },
    { width: 1376, height: 768 },
  ],
  [{ aspectRatio: '16/9' }, { width: 1376, height: 768 }],
  [{ megapixels: '9' }, { width: 1024, height: 1024 }],
  [{ aspectRatio: '7/5' }, { width: 512, height: 512 }],
  [{ resolution: '1000x1000' }, { width: 1024, height: 1024 }],
  [{ resolution: 'large' }, { width: 512, height: 512 }],
  [{ batchSize: 0, seed: 'x' }, { batchSize: 1 }],
  [{ batchSize: 1_000_000 }, { batchSize: 20 }],
  [
    { batchSize: 2.7, prompt: 5 },
    { batchSize: 2, prompt: '', negativePrompt: 'nsfw', inferenceSteps: 6 },
  ],
])('the words of a model, %j, become %j', async (args, params) => {
  const { call, sent } = tool()
  await call(args)
  expect(sent().params).toMatchObject(params)
  expect(sent().params.seed).toBeGreaterThanOrEqual(0)
})

test('a quick variant serves best, unless one is asked for', async () => {
  const { call, sent, submitted } = tool()
  // No variant is called "Nope", so the first with "fast" in its name is taken, though "Standard"
  // stands before it.
  await call({ variant: 'Nope' }, { conversationKey: 'c', owner: { kind: 'panel' } })
  expect(sent()).toMatchObject({ variant: 'Very Fast', conversationKey: 'c', inputs: [{ current: 'None' }, {}, {}] })
  expect(submitted.mock.lastCall![1]).toEqual({ queue: 'queue' })
  await call({ variant: 'Standard' })
  expect(sent().variant).toBe('Standard')
})

test('an edit gets its picture, and makes one', async () => {
  const { call, sent } = tool()
  await call({ batchSize: 4, resolution: '1000x1000' }, { kind: 'edit', source: 'data:x' })
  expect(sent()).toMatchObject({ mode: 'imageEdit', source: 'data:x', params: { batchSize: 1, width: 512 } })
  // "Fixed" stays empty because it isn't modifiable; the source goes to the next picture input.
  expect(sent().inputs.map(({ current }) => current)).toEqual(['None', undefined, 'data:x'])
})

test('every end is told to the model', async () => {
  const item = { id: '1', type: 'video', videoUrl: 'v', state: 'done', mode: 'video', settings: {} } as const
  // The entry has `imageGen` although the item's own mode is `video`, and the item's `state` is
  // left out.
  const images = [{ id: '1', type: 'video', mode: 'imageGen', videoUrl: 'v', settings: {} }]
  expect(await tool({ state: 'completed', items: [item] }).call({})).toEqual({ images })
  expect(await tool({ state: 'failed', items: [item], error: 'no memory' }).call({})).toEqual({
    success: false,
    message: 'ComfyUI generation failed: no memory',
    images,
  })
  const { call, submitted, cancelled, sent } = tool()
  expect(await call({ workflow: 'Hidden' })).toMatchObject({ message: 'Workflow "Hidden" is not available.' })
  expect(await call({ defaultWorkflow: null })).toMatchObject({
    message: 'No workflow requested and none configured as default.',
  })
  expect(await call({}, { signal: AbortSignal.abort() })).toMatchObject({ message: 'Generation cancelled.' })
  // Covers the three refusals above: each returned before anything was submitted.
  expect(submitted).not.toHaveBeenCalled()

  const stop = new AbortController()
  // Aborts while the submission is still running, which is when the tool's listener has to pass
  // the run's id on.
  submitted.mockImplementation(async () => {
    stop.abort()
    return { state: 'cancelled', items: [] }
  })
  await call({}, { signal: stop.signal })
  expect(cancelled.mock.calls).toEqual([[sent().runId]])
})
