/*
 * Checks how a run's settings and inputs get into a workflow, and which files are uploaded on the
 * way. The `rewrite` helper builds a small graph from titles, runs the real rewriting on it and
 * returns what each node got, next to the collected uploads. Pictures are made and read back with
 * sharp, so the re-encoding is tested for real; only the upload and the reading of stored media
 * are replaced. The last tests cover the missing pictures and the workflow of a single item.
 */
import sharp, { type Sharp } from 'sharp'
import { expect, test } from 'vitest'
import type { ComfyUIApiWorkflow, Setting } from '../../../common/types/preset.ts'
import type { ComfyUpload } from '../comfy/comfyClient.ts'
import {
  paramsForPreset,
  rewriteWorkflowForRun,
  validateRequiredImageInputs,
  workflowOfItem,
  type ArtifactRunInput,
} from './rewriteWorkflow.ts'

const params = { prompt: 'a lion', negativePrompt: '', inferenceSteps: 9, width: 640, height: 480 }
const grey = sharp({ create: { width: 4, height: 2, channels: 3, background: '#808080' } }).greyscale()

/**
 * `more` comes last, so that a test can override any field, even `nodeInput`.
 */
const input = (type: ArtifactRunInput['type'], nodeTitle: string, current: unknown, more = {}) =>
  ({
    type,
    label: nodeTitle,
    displayed: true,
    modifiable: true,
    nodeTitle,
    nodeInput: 'x',
    current,
    ...more,
  }) as ArtifactRunInput

/**
 * `stored` answers for each media address, whichever it is; by default it gives the grey picture.
 */
async function rewrite(
  titles: Record<string, string>,
  inputs: ArtifactRunInput[],
  platform = 'linux',
  stored: () => Promise<string | undefined> = async () =>
    `data:image/png;base64,${(await grey.clone().png().toBuffer()).toString('base64')}`,
) {
  // Each node starts with "preset" in `x`, so a node that was left alone can be told from one that
  // was set. The ids are whole numbers, which objects list in ascending order, so `values` follows
  // the ids.
  const workflow: ComfyUIApiWorkflow = Object.fromEntries(
    Object.entries(titles).map(([id, title]) => [id, { inputs: { x: 'preset' }, _meta: { title } }]),
  )
  const uploads: ComfyUpload[] = []
  const deps = { uploadInputFile: async (file: ComfyUpload) => void uploads.push(file), readMediaAsDataUri: stored }
  const result = await rewriteWorkflowForRun({ comfyUiApiWorkflow: workflow }, params, inputs, platform, {}, deps)
  return { values: Object.values(result).map((node) => node.inputs?.x), uploads, workflow }
}

test('every input reaches its node, and the preset stays as it is', async () => {
  const { values, workflow } = await rewrite(
    { 1: 'Count', 2: 'Model', 3: 'Choice', 4: 'None', 5: 'Other' },
    [
      input('number', 'Count', 3),
      input('model', 'Model', 'a/b.safetensors'),
      input('stringList', 'Choice', '2', { options: [1, 2, 3] }),
      input('model', 'None', 'None', { optional: true }),
      input('string', 'Nowhere', 'x'),
    ],
    'win32',
  )
  // The text "2" becomes the number 2 because the options hold numbers. The model "None" leaves
  // its node alone, and the input for "Nowhere" finds no node and is skipped.
  expect(values).toEqual([3, 'a\\b.safetensors', 2, 'preset', 'preset'])
  expect(workflow['1']!.inputs!.x).toBe('preset')
})

const setting = (settingName: Setting['settingName']) =>
  ({ type: 'number', label: '', displayed: true, modifiable: true, settingName }) as const

// The run always asks for 9 steps and 640 x 480. Only what the preset offers gets through: with no
// settings the exported 25 steps and 1024 x 768 stay, and `resolution` lets width and height in
// together.
test.each([
  ['nothing', [], { steps: 25, width: 1024, height: 768 }],
  ['steps', [setting('inferenceSteps')], { steps: 9, width: 1024, height: 768 }],
  ['a size', [setting('resolution')], { steps: 25, width: 640, height: 480 }],
])('an exported workflow keeps what its preset does not offer to change: %s', async (_name, settings, expected) => {
  const preset = { settings, comfyUiApiWorkflow: { 1: { inputs: { steps: 25, width: 1024, height: 768 } } } }
  const deps = { uploadInputFile: async () => {}, readMediaAsDataUri: async () => undefined }
  const rewritten = await rewriteWorkflowForRun(preset, paramsForPreset(preset, params), [], 'linux', {}, deps)
  expect(rewritten['1']!.inputs).toEqual(expected)
})

test('the same picture is one file, whatever it comes from', async () => {
  const png = (await grey.clone().png().toBuffer()).toString('base64')
  // "B" is a mask, but no input here has the title "Load Image", so it is encoded like a plain
  // picture and ends with the bytes, and the name, of "A".
  const { values, uploads } = await rewrite({ 1: 'A', 2: 'B', 3: 'C', 4: 'D', 5: 'E' }, [
    input('image', 'A', `data:image/png;base64,${png}`),
    input('inpaintMask', 'B', 'zmbx-media://media/input/a.png'),
    input('image', 'C', '', { optional: true }),
    input('image', 'D', ''),
    input('image', 'E', 'data:image/png;base64,YnJva2Vu'),
  ])
  expect(values[0]).toMatch(/^[0-9a-f]{64}\.png$/)
  expect(values[1]).toBe(values[0])
  expect(values[3]).toBe('preset')
  // "D" is empty but not optional: it gets no value and no upload. The uploads are therefore those
  // of A, B, C and E.
  const [first, , empty, broken] = uploads
  // The source is grey, and the loader still gets four channels of 8 bits.
  expect(await sharp(await first!.data.arrayBuffer()).metadata()).toMatchObject({
    width: 4,
    height: 2,
    channels: 4,
    depth: 'uchar',
  })
  expect(
    (
      await sharp(await empty!.data.arrayBuffer())
        .ensureAlpha()
        .raw()
        .toBuffer()
    ).at(-1),
  ).toBe(0)
  // A picture that can't be decoded is uploaded with its bytes unchanged instead of failing the
  // run.
  expect(await broken!.data.text()).toBe('broken')
})

test.each([1, 2])(
  'a mask comes with colours and size of its picture, turned as the picture is: %i times as large',
  async (times) => {
    const raw = (pixels: number[], width: number, height: number, channels: 3 | 4) =>
      sharp(Uint8Array.from(pixels), { raw: { width, height, channels } }).png()
    const uri = async (picture: Sharp) => `data:image/png;base64,${(await picture.toBuffer()).toString('base64')}`
    // Stored as two pixels side by side; orientation 6 means a quarter turn clockwise for display,
    // so the upright picture is 1 x 2 with 1, 2, 3 on top.
    const lying = raw([1, 2, 3, 4, 5, 6], 2, 1, 3).withMetadata({ orientation: 6 })
    // The upper half is opaque and the lower half transparent. For 2 that is 2 x 4 pixels: four
    // with alpha 255, then four with 0.
    const mask = [255, 0].flatMap((alpha) => Array.from({ length: times * times }, () => [0, 0, 0, alpha]).flat())
    const { uploads } = await rewrite({ 1: 'Load Image', 2: 'Mask' }, [
      input('image', 'Load Image', await uri(lying), { nodeInput: 'image' }),
      input('inpaintMask', 'Mask', await uri(raw(mask, times, 2 * times, 4))),
    ])
    const pixels = await sharp(await uploads[1]!.data.arrayBuffer())
      .raw()
      .toBuffer()
    // Colours come from the turned picture, alpha from the mask shrunk to 1 x 2. An unturned
    // picture would have the wrong shape for it.
    expect([...pixels]).toEqual([1, 2, 3, 255, 4, 5, 6, 0])
  },
)

test('a film is uploaded as it is', async () => {
  const { values, uploads } = await rewrite({ 1: 'Film' }, [input('video', 'Film', 'data:video/mp4;base64,AAAA')])
  expect(values[0]).toMatch(/^[0-9a-f]{64}\.mp4$/)
  // Four base64 characters are three bytes, so the size shows that nothing was re-encoded.
  expect([uploads[0]!.data.type, uploads[0]!.data.size]).toEqual(['video/mp4', 3])
})

test('a needed picture whose file is gone is missing, too', async () => {
  const gone = (more = {}) => [input('image', 'Face', 'zmbx-media://media/input/a.png', more)]
  const read = async () => undefined
  await expect(rewrite({ 1: 'Face' }, gone(), 'linux', read)).rejects.toThrow('Missing required image inputs: Face')
  // An optional picture whose file is gone leaves the node as the preset has it; the transparent
  // picture is only for an input that holds no picture address.
  expect((await rewrite({ 1: 'Face' }, gone({ optional: true }), 'linux', read)).values).toEqual(['preset'])
})

test('tells which pictures are missing', () => {
  const inputs = [
    input('image', 'Needed', ''),
    input('image', 'There', 'zmbx-media://media/a.png'),
    input('image', 'Optional', '', { optional: true }),
    input('image', 'Hidden', '', { displayed: false }),
    input('image', 'Own', '', { defaultValue: 'logo.png' }),
    input('outpaintCanvas', 'Wrong', 'C:\\a.png'),
  ]
  // "Hidden" can't be filled by the user and "Own" has a default, so neither is asked for. "Wrong"
  // holds a path on disk, which doesn't count as a picture address.
  expect(validateRequiredImageInputs(inputs)).toEqual(['Needed', 'Wrong'])
})

test('each item saves under a name of its own', () => {
  const workflow = { 1: { inputs: { seed: 0 } }, 2: { inputs: { filename_prefix: 'out/Lion' } } }
  // The seed is rounded and written as text, 41.6 to "42". The prefix gets the first eight
  // characters of the item's id, and a node without a prefix gets none.
  expect(workflowOfItem(workflow, 41.6, '12345678-90')).toEqual({
    1: { inputs: { seed: '42' } },
    2: { inputs: { filename_prefix: 'out/Lion_12345678' } },
  })
})
