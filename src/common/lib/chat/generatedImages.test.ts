/*
 * Checks what a model is told of pictures that media tools made, and which picture an editing tool
 * takes as its source. Small builders make the tool and user messages, so a case states only what
 * differs. Histories are passed through the rewriting twice, because it runs before every step of
 * a turn and has to recognise its own earlier work. Reading a picture is played by local
 * functions, which can count calls or fail.
 */
import type { ModelMessage } from 'ai'
import { expect, test } from 'vitest'
import { attachGeneratedImageFollowUps, comfyToolModelOutput, findSourceImage } from './generatedImages.ts'

const URL_OF_RESULT = 'zmbx-media://media/cat.png'
const PNG = 'data:image/png;base64,QUJD'
const image = {
  id: 'i',
  type: 'image',
  mode: 'imageGen',
  imageUrl: URL_OF_RESULT,
  settings: { preset: 'Edit by Prompt 2', width: 512, height: 512, resolution: '512x512' },
}
const video = { id: 'v', type: 'video', videoUrl: 'zmbx-media://media/cat.mp4' }

/**
 * The cast admits outputs that the message type rules out, such as a bare record with images but
 * no JSON wrapper.
 */
const toolMessage = (toolName: string, output: object) =>
  ({ role: 'tool', content: [{ type: 'tool-result', toolCallId: 'call', toolName, output }] }) as ModelMessage
const json = (value: object) => ({ type: 'json', value })
const attachment = (data: unknown, mediaType = 'image/png') =>
  ({
    role: 'user',
    content: [
      { type: 'text', text: 'Look' },
      { type: 'file', mediaType, data },
    ],
  }) as ModelMessage
const question: ModelMessage = { role: 'user', content: 'And now?' }

test('a model that sees gets the picture once, and none of the misleading settings', async () => {
  const reads: string[] = []
  const read = async (url: string) => {
    reads.push(url)
    return PNG
  }
  // A question stands on both sides, so the picture must land right behind its tool message and
  // not at the end of the history.
  const history = [question, toolMessage('comfyUiImageEdit', json({ images: [image] })), question]
  const seen = await attachGeneratedImageFollowUps(history, read, true)
  expect(seen).toEqual([
    question,
    toolMessage('comfyUiImageEdit', {
      type: 'text',
      value: 'Image generated with Edit by Prompt 2. The result image is attached in the following message.',
    }),
    {
      role: 'user',
      content: [
        { type: 'text', text: 'Here is the generated image to inspect:' },
        { type: 'file', mediaType: 'image/png', data: { type: 'url', url: new URL(PNG) } },
      ],
    },
    question,
  ])
  // The rewritten output is plain text, which holds no result record, so a second pass leaves the
  // message alone. Without that, every step would read the picture again and attach it once more.
  expect(await attachGeneratedImageFollowUps(seen, read, true)).toBe(seen)
  expect(reads).toEqual([URL_OF_RESULT])
})

test.each([
  ["that can't see", false],
  ["whose picture can't be read", true],
])('a model %s gets the references alone', async (_, canSeeImages) => {
  // Fails in both rows: a model that can't see never gets as far as reading, and for the other the
  // failure is caught and the references step in.
  const read = () => Promise.reject(new Error('gone'))
  // The stray string is no record and drops out before the references are built.
  const history = [toolMessage('comfyUI', json({ images: [image, video, 'odd'] }))]
  const seen = await attachGeneratedImageFollowUps(history, read, canSeeImages)
  expect(seen).toEqual([
    toolMessage(
      'comfyUI',
      json({
        summary: 'Image generated with Edit by Prompt 2.',
        images: [
          { type: 'image', id: 'i', imageUrl: URL_OF_RESULT },
          { type: 'video', id: 'v', videoUrl: video.videoUrl },
        ],
      }),
    ),
  ])
  // JSON whose entries carry no settings counts as done already. The model that sees tries its
  // picture again here, fails again, and still gets the same list.
  expect(await attachGeneratedImageFollowUps(seen, read, canSeeImages)).toBe(seen)
})

// A reported failure wins even when images came with it, a result without media is a failure too,
// and a given summary goes before the one built from the preset.
test.each([
  [
    { success: false, message: 'No GPU', images: [image] },
    { type: 'error-text', value: 'No GPU' },
  ],
  [json({ success: false, images: [] }), { type: 'error-text', value: 'Image generation failed.' }],
  [undefined, { type: 'error-text', value: 'Image generation returned no result.' }],
  [7, { type: 'error-text', value: 'Image generation returned no result.' }],
  [
    { summary: 'Two cats', images: [video] },
    json({ summary: 'Two cats', images: [{ type: 'video', id: 'v', videoUrl: video.videoUrl }] }),
  ],
])('the result %j is told as %j', (output, told) => {
  expect(comfyToolModelOutput(output)).toEqual(told)
})

/**
 * The video comes first, so finding the picture shows that entries of other kinds are passed over.
 */
const generated = toolMessage('comfyUI', json({ images: [video, image] }))

// Messages are searched from the end, and questions with plain string content are skipped. An
// upload that exists only as a provider's reference yields nothing, so the search goes on to the
// older result.
test.each<[string, ModelMessage[], string | undefined]>([
  ['a result after the upload', [attachment(PNG), generated, question], URL_OF_RESULT],
  ['an upload after the result', [generated, attachment(PNG)], PNG],
  ['a bare result of the specialist', [toolMessage('media', { images: [image] })], URL_OF_RESULT],
  ['an upload kept as a file', [attachment({ type: 'url', url: new URL(URL_OF_RESULT) }), question], URL_OF_RESULT],
  [
    'an upload that no tool can read',
    [generated, attachment({ type: 'reference', reference: { a: 'b' } })],
    URL_OF_RESULT,
  ],
  ['a document', [attachment(PNG, 'application/pdf')], undefined],
  ['a video', [toolMessage('comfyUI', json({ images: [video] }))], undefined],
  ["another tool's result", [toolMessage('bash', json({ images: [image] }))], undefined],
])('the picture to edit is the newest: %s', (_, messages, found) => {
  expect(findSourceImage(messages)).toBe(found)
})
