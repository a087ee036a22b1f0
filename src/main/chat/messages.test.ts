/*
 * Checks how a stored conversation is turned into model messages, and which picture an edit takes
 * from it. Conversations are built from short strings and part objects, prepared with a fake media
 * reader, and flattened to one line per message, so a test can compare a whole conversation as a
 * list of strings. Picture names survive the trip: the reader puts the last segment of the address
 * into a data URI as base64, and the outline decodes it again.
 */
import type { ModelMessage } from 'ai'
import { expect, test } from 'vitest'
import type { ZmbxUiMessage, ZmbxUiMessagePart } from '../../common/types/message.ts'
import { prepareChatMessages } from './messages.ts'
import { findTurnSourceImage } from './tools/sourceImage.ts'

const PNG = 'data:image/png;base64,QUJD'
const WAV = 'data:audio/wav;base64,UklGRg=='
/**
 * Shared by all tests in the file, so ids differ between messages but no test may count on a
 * certain value.
 */
let ids = 0

const say = (role: 'user' | 'assistant', ...parts: (string | object)[]) =>
  ({
    id: String((ids += 1)),
    role,
    parts: parts.map((part) => (typeof part === 'string' ? { type: 'text', text: part } : part)),
  }) as ZmbxUiMessage
const attached = (name: string) => ({
  type: 'file',
  mediaType: 'image/png',
  filename: name,
  url: `zmbx-media://media/${name}`,
})
/**
 * The tool's name doubles as the call id. Pictures are matched to results by that id, so two calls
 * of one tool in a conversation can't be told apart.
 */
const called = (toolName: string, output: unknown, state = 'output-available') =>
  ({ type: `tool-${toolName}`, toolCallId: toolName, state, input: {}, output }) as ZmbxUiMessagePart
const generated = (name: string) => ({
  images: [
    { id: name, type: 'image', imageUrl: `zmbx-media://media/${name}`, settings: { preset: 'Draft', width: 512 } },
  ],
})

/** Reads pictures as data URIs that show their name. */
const readMedia = async (url: string) => {
  if (url.endsWith('gone')) throw new Error(`Could not read media ${url}`)
  return `data:image/png;base64,${Buffer.from(url.split('/').at(-1)!).toString('base64')}`
}
const prepare = (messages: ZmbxUiMessage[], supportsVision = true) =>
  prepareChatMessages(messages, { supportsVision, readMedia })

/** Each message in a line: pictures by their name, tool results by their text. */
function outline(messages: ModelMessage[]): string[] {
  return messages.map(({ role, content }) => {
    const parts = typeof content === 'string' ? [content] : content.map(outlinePart)
    return `${role}: ${parts.join(' | ')}`
  })
}

function outlinePart(part: Exclude<ModelMessage['content'], string>[number]): string {
  if (part.type === 'text') return part.text
  if (part.type === 'tool-call') return `calls ${part.toolName}`
  // Stringified, so a result given as text appears in double quotes and a JSON result as an
  // object.
  if (part.type === 'tool-result') return 'value' in part.output ? JSON.stringify(part.output.value) : part.output.type
  if (part.type !== 'file') return part.type
  // Data in any other form than an object with a `url` ends up as an empty <>.
  const data = typeof part.data === 'object' && 'url' in part.data ? String(part.data.url) : ''
  return `<${Buffer.from(data.split(',')[1] ?? '', 'base64')}>`
}

test('a model that sees gets the newest four pictures, whoever made them', async () => {
  const messages = [
    say('user', attached('1'), 'one'),
    say('assistant', 'ok', called('comfyUI', generated('2'))),
    say('user', attached('3'), attached('4'), 'more'),
    say(
      'assistant',
      called('media', { ...generated('5'), summary: 'Made it.', steps: [] }),
      { type: 'step-start' },
      'done',
    ),
    say('user', attached('6'), 'and now?'),
  ]
  // Counted from the newest back, 6, 5, 4 and 3 use up the four places. Picture 1 shrinks to a
  // line of text, and 2 stays only as an address in its result. The step start splits the last
  // answer, so the result of `media` and its picture come before "done".
  expect(outline(await prepare(messages))).toEqual([
    'user: [Image attached earlier] | one',
    'assistant: ok | calls comfyUI',
    `tool: {"summary":"Image generated with Draft.","images":[{"type":"image","id":"2","imageUrl":"zmbx-media://media/2"}]}`,
    'user: <3> | <4> | more',
    'assistant: calls media',
    'tool: "Made it. The result image is attached in the following message."',
    'user: Here is the generated image to inspect: | <5>',
    'assistant: done',
    'user: <6> | and now?',
  ])
})

test('what the user has just attached goes along, however much it is', async () => {
  const pictures = ['2', '3', '4', '5', '6']
  // The five new pictures take the count from 4 to -1 and are kept all the same; only the older
  // one gives way. Both prompts share a line because neither was answered in between.
  expect(outline(await prepare([say('user', attached('1')), say('user', ...pictures.map(attached))]))).toEqual([
    'user: [Image attached earlier] | <2> | <3> | <4> | <5> | <6>',
  ])
})

test('a model without eyes gets no picture, and nobody gets sounds, old thoughts or blanks', async () => {
  const messages = [
    say('user', attached('1'), { type: 'file', mediaType: 'audio/wav', filename: 'memo.wav', url: WAV }, 'Listen'),
    say(
      'assistant',
      { type: 'reasoning', text: 'Hm' },
      '\n\n',
      called('synthesizeTextToSpeech', { ok: true, message: 'Spoken', audioDataUri: WAV }),
      called('searchWeb', undefined, 'input-available'),
    ),
    say('user', 'Go on'),
  ]
  // The blank text and the reasoning vanish, the result loses its `audioDataUri`, and the call
  // without an output still gets a result, so no call stays unanswered.
  expect(outline(await prepare(messages, false))).toEqual([
    'user: [Image attached earlier] | [Attached audio: memo.wav] | Listen',
    'assistant: calls synthesizeTextToSpeech | calls searchWeb',
    'tool: {"ok":true,"message":"Spoken"} | "Tool call did not complete (interrupted)."',
    'user: Go on',
  ])
})

test('a captured screen is shown as a picture, never told as text', async () => {
  const capture = { ok: true, message: 'Captured Editor.', dataUri: PNG }
  expect(outline(await prepare([say('user', 'Look'), say('assistant', called('captureScreenshot', capture))]))).toEqual(
    [
      'user: Look',
      'assistant: calls captureScreenshot',
      'tool: "Captured Editor."',
      'user: Here is the captured screenshot: | <ABC>',
    ],
  )
})

test('a picture of a server’s tool is shown as one, too', async () => {
  const output = { content: [{ type: 'image', mimeType: 'image/png', data: 'QUJD' }] }
  const shown = outline(await prepare([say('user', 'Draw'), say('assistant', called('mcp__pens__draw', output))]))
  expect(shown.at(-1)).toBe('user: Here is the picture from the tool: | <ABC>')
})

test('only a missing picture of the newest prompt ends the turn', async () => {
  const old = say('user', attached('gone'), 'old')
  // The old picture is within the limit, so reading it is tried and fails; the failure is caught
  // and a line of text takes its place.
  expect(outline(await prepare([old, say('assistant', 'ok'), say('user', 'new')]))[0]).toBe(
    'user: [Image attached earlier] | old',
  )
  await expect(prepare([say('user', attached('gone'))])).rejects.toThrow('Could not read media zmbx-media://media/gone')
})

test('a prompt whose answer failed joins the next one', async () => {
  // A lone step start leaves no model message, which puts the two prompts next to each other.
  const failed = say('assistant', { type: 'step-start' })
  expect(outline(await prepare([say('user', 'one'), failed, say('user', 'two')]))).toEqual(['user: one | two'])
})

test('a call that was stopped or broken in the middle has arguments all the same', async () => {
  // The spread comes first so that `input` replaces the empty object from `called`. Neither a
  // missing input nor a cut-off JSON string is a record, so both must arrive as {}.
  const broken = [undefined, '{"query":"i'].map((input) => ({
    ...called('searchWeb', undefined, 'output-error'),
    input,
  }))
  const [, answer] = await prepare([say('user', 'Look'), say('assistant', ...broken), say('user', 'Go on')])
  const calls = (answer?.content ?? []) as { type: string; input?: unknown }[]
  expect(calls.flatMap(({ type, input }) => (type === 'tool-call' ? [input] : []))).toEqual([{}, {}])
})

test.each([
  ['the latest prompt', [say('assistant', called('comfyUI', generated('old'))), say('user', attached('new'))], 'new'],
  ['a result after it', [say('user', attached('old')), say('assistant', called('media', generated('new')))], 'new'],
])('an edit takes the picture of %s, also for a model that sees none', (_, messages, name) => {
  // In both rows the expected picture is in the last message, once as an attachment and once as a
  // tool's result.
  expect(findTurnSourceImage([], messages)).toBe(`zmbx-media://media/${name}`)
})
