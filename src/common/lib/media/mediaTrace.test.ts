/*
 * Checks both halves of what comfyTraceParameters returns. One full run is compared as a whole,
 * attributes and input alike; then a table sends single inputs of various types through a nearly
 * empty run and looks at how each value is told. The helpers build the inputs and data addresses
 * of a chosen length.
 */
import { expect, test } from 'vitest'
import { comfyTraceParameters, type TracedComfyInput } from './mediaTrace.ts'

const input = (nodeTitle: string, type: TracedComfyInput['type'], value: unknown) => ({
  nodeTitle,
  nodeInput: 'in',
  type,
  value,
})
/**
 * `length` counts base64 characters, not bytes: 400,000 of them hold 300,000 bytes, told as 293
 * KB.
 */
const png = (length: number, end = '') => `data:image/png;base64,${'A'.repeat(length)}${end}`

test('a run is told by a few attributes, and whole to whoever reads its trace', () => {
  // The run's own seed, 90210, wins over the wildcard in the settings. "None" is missing from the
  // list of models but stays among the inputs, and the empty prompt is kept because only undefined
  // values are dropped.
  expect(
    comfyTraceParameters({
      preset: 'Line Art',
      mode: 'image-generation',
      mediaType: 'image',
      seed: 90210,
      batchSize: 2,
      keepModelsLoaded: false,
      hasSourceImage: true,
      settings: { variant: 'fast', prompt: '', seed: -1, inferenceSteps: 8, width: 1024, height: 768 },
      inputs: [
        input('Base', 'model', 'sdxl.safetensors'),
        input('LoRA', 'model', 'None'),
        input('Clip', 'model', 'clip_l.gguf'),
      ],
    }),
  ).toEqual({
    attributes: {
      'zmbx.preset': 'Line Art',
      'zmbx.variant': 'fast',
      'zmbx.mode': 'image-generation',
      'zmbx.media_type': 'image',
      'zmbx.batch_size': 2,
      'zmbx.keep_models_loaded': false,
      'zmbx.seed': 90210,
      'zmbx.steps': 8,
      'zmbx.width': 1024,
      'zmbx.height': 768,
      'zmbx.models': 'sdxl.safetensors, clip_l.gguf',
      'zmbx.source_image': true,
    },
    input: {
      preset: 'Line Art',
      variant: 'fast',
      mode: 'image-generation',
      mediaType: 'image',
      prompt: '',
      seed: 90210,
      steps: 8,
      width: 1024,
      height: 768,
      batchSize: 2,
      keepModelsLoaded: false,
      sourceImage: true,
      inputs: { 'Base.in': 'sdxl.safetensors', 'LoRA.in': 'None', 'Clip.in': 'clip_l.gguf' },
    },
  })
})

// Eight characters with two of padding are 6 - 2 = 4 bytes. Without a comma no kind can be read,
// so "binary" is told and the whole text is measured. A data address is shortened even in a plain
// string input.
test.each<[TracedComfyInput['type'], unknown, told: unknown]>([
  ['image', png(400_000), '<image/png, 293 KB>'],
  ['image', png(2_000_000), '<image/png, 1.4 MB>'],
  ['string', png(6, '=='), '<image/png, 4 B>'],
  ['image', `data:${'A'.repeat(4000)}`, '<binary, 3 KB>'],
  ['inpaintMask', '', '<none>'],
  ['video', 'zmbx-media://media/a.mp4', 'zmbx-media://media/a.mp4'],
  ['string', 'x'.repeat(900), `${'x'.repeat(300)}… [900 chars]`],
  ['number', 3.5, 3.5],
  ['boolean', true, true],
])('a %s input is told short, and no picture is copied', (type, value, told) => {
  const { input: traced } = comfyTraceParameters({
    preset: 'p',
    mode: 'm',
    settings: {},
    inputs: [input('Node', type, value)],
  })
  expect(traced).toEqual({ preset: 'p', mode: 'm', inputs: { 'Node.in': told } })
})
