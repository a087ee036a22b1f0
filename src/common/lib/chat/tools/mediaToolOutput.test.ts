/*
 * Follows the media specialist's output through both reductions: its steps are condensed into one
 * record, and that record is slimmed to what a model sees. The fixtures are steps that succeeded,
 * arrived wrapped, failed or made nothing, and the tables combine them.
 */
import { expect, test } from 'vitest'
import { condenseMediaAgentRun, slimCondensedMedia, slimMediaModelOutput } from './mediaToolOutput.ts'

/**
 * The empty `videoUrl` and the `settings` are there to be dropped: a reference keeps only the id,
 * the type and addresses that aren't empty.
 */
const image = {
  id: 'i',
  type: 'image',
  imageUrl: 'zmbx-media://media/a.png',
  videoUrl: '',
  mode: 'imageGen',
  settings: { width: 512 },
}

// `success: false` wins even when a picture and a summary exist. Without media the message is
// used, then the summary, then a fixed sentence.
test.each([
  [
    { summary: 'Made a castle.', steps: ['one'], images: [image] },
    { summary: 'Made a castle.', steps: ['one'], images: [{ id: 'i', type: 'image', imageUrl: image.imageUrl }] },
  ],
  [{ success: false, message: 'backend died', summary: 'x', images: [image] }, 'backend died'],
  [{ success: true, summary: 'Nothing came out', images: [] }, 'Nothing came out'],
  [undefined, 'Media generation failed.'],
])('the output %j reaches the model as %j', (output, seen) => {
  expect(slimMediaModelOutput(output)).toEqual({ type: typeof seen === 'string' ? 'error-text' : 'json', value: seen })
})

/**
 * The entry with an empty address is filtered out, so this step counts one image, not two.
 */
const drawn = {
  toolName: 'comfyUI',
  input: { workflow: 'Draft Image' },
  output: { images: [image, { id: 'no address', type: 'image', imageUrl: '' }] },
}
/**
 * The media lie two levels down, under `output` and then `value`, and are found by descending
 * through both.
 */
const enveloped = {
  toolName: 'comfyUiImageEdit',
  input: {},
  output: { output: { type: 'json', value: { images: [image, image] } } },
}
const died = { toolName: 'comfyUI', input: null, output: { success: false, message: 'backend died' } }
const empty = { toolName: 'comfyUI', input: { workflow: 'Draft Image' }, output: { images: [] } }

// A failed step doesn't fail the run once another step has made media. With none, the message
// comes from the last failed step, or from the summary if no step failed.
test.each([
  [
    ' Made a castle. ',
    [died, drawn, enveloped],
    {
      summary: 'Made a castle.',
      images: [image, image, image],
      steps: [
        'comfyUI (default workflow): failed — backend died',
        'comfyUI (Draft Image): produced 1 image',
        'comfyUiImageEdit (default workflow): produced 2 image, image',
      ],
    },
  ],
  [
    '',
    [died, empty],
    {
      summary: 'No media generated.',
      images: [],
      success: false,
      message: 'backend died',
      steps: ['comfyUI (default workflow): failed — backend died', 'comfyUI (Draft Image): produced no media'],
    },
  ],
  ['I could not.', [], { summary: 'I could not.', images: [], steps: [], success: false, message: 'I could not.' }],
])('a specialist that reports "%s" has made this', (text, steps, condensed) => {
  const result = condenseMediaAgentRun({ text, steps })
  expect(result).toEqual(condensed)
  const { settings: _, mode: __, videoUrl: ___, ...reference } = image
  expect(slimCondensedMedia(result)).toEqual({ ...condensed, images: condensed.images.map(() => reference) })
})
