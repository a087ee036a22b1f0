/*
 * Runs streamAnswer against a fake channel and checks the order in which drafts, final texts and
 * pictures go out. One log, said, collects what the draft streams, the media sender and the error
 * log do, so a single comparison shows what overtook what. Time is faked: the parts of the answer
 * are replaced, then the clock moves on by a tick.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ToolMedia, ZmbxUiMessage, ZmbxUiMessagePart } from '../../../common/types/message.ts'
import { fakeMessenger } from '../../testing/channels.ts'
import { streamAnswer } from './answerStream.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * The state matters to checkpoints: a text that isn't done stays open at its last character, a
 * finished one is passed as a whole part.
 */
const text = (words: string, state: 'streaming' | 'done' = 'done'): ZmbxUiMessagePart => ({
  type: 'text',
  text: words,
  state,
})
const picture = (name: string) =>
  ({
    type: 'tool-comfyUI',
    toolCallId: name,
    state: 'output-available',
    input: {},
    output: { images: [{ type: 'image', imageUrl: name }] },
  }) as unknown as ZmbxUiMessagePart

function open() {
  const { adapter, said } = fakeMessenger()
  let parts: ZmbxUiMessagePart[] = []
  // Present before the stream starts, so its id becomes the previous answer and its text must not
  // turn up in said.
  const earlier: ZmbxUiMessage[] = [{ id: 'old', role: 'assistant', parts: [text('Earlier')] }]
  adapter.formatDraft = adapter.formatFinal = (shown) => shown.map((part) => part.text ?? '').join('')
  adapter.createDraftStream = () => {
    let last = ''
    return {
      update: (words) => void (words !== last && said.push(`draft: ${(last = words)}`)),
      async finalize(words) {
        // Finishing takes a moment, as in a real channel: a picture sent without waiting for it
        // would be logged first.
        await Promise.resolve()
        if (words) said.push(`final: ${words}`)
      },
      cancel() {},
    }
  }
  const upload = Promise.withResolvers<void>()
  const stream = streamAnswer(
    { adapter },
    {
      messages: () => [...earlier, ...(parts.length > 0 ? [{ id: 'new', role: 'assistant' as const, parts }] : [])],
      async sendMedium(_place, { url }: ToolMedia) {
        said.push(`picture: ${url}`)
        if (url === 'slow') await upload.promise
        if (url === 'lost') throw new Error('No line')
      },
      log: () => void said.push('logged'),
    },
  )
  return {
    adapter,
    said,
    stream,
    upload,
    // Changes the parts without a tick, so that flush is the first to see them.
    begin: (...next: ZmbxUiMessagePart[]) => void (parts = next),
    async write(...next: ZmbxUiMessagePart[]) {
      parts = next
      // Exactly one tick of the stream; the async variant also lets pending promises run.
      await vi.advanceTimersByTimeAsync(250)
    },
  }
}

test('pictures stand between the words before and after them, and no answer of before is said again', async () => {
  const { said, stream, upload, write } = open()
  await write()
  await write(text('Look:', 'streaming'))
  await write(text('Look:'), picture('slow'))
  await write(text('Look:'), picture('slow'), text('Nice'))
  // "Nice" is missing because no draft is updated while the slow picture is in flight.
  expect(said).toEqual(['draft: Look:', 'final: Look:', 'picture: slow'])
  upload.resolve()
  await write(text('Look:'), picture('slow'), text('Nice, isn’t it?'), picture('lost'))
  await stream.flush()
  expect(said.slice(3)).toEqual(['draft: Nice, isn’t it?', 'final: Nice, isn’t it?', 'picture: lost', 'logged'])
  expect(stream.text()).toBe('Look:Nice, isn’t it?')
})

test('above a picture nobody reads for ever that it is being made', async () => {
  const { adapter, said, write } = open()
  Object.assign(adapter, { formatDraft: () => 'Painting…', formatFinal: () => 'Painted' })
  await write(picture('fox'))
  expect(said).toEqual(['draft: Painting…', 'final: Painted', 'picture: fox'])
})

test('an answer that ends at the same moment as its picture still has its last words below it', async () => {
  const { said, stream, begin } = open()
  begin(text('Look:'), picture('fox'), text('Nice'))
  await stream.flush()
  expect(said).toEqual(['final: Look:', 'picture: fox', 'final: Nice'])
})

test('the last words wait for no long upload; a picture that is late follows them', async () => {
  const { said, stream, upload, write, begin } = open()
  await write(text('Look:'), picture('slow'))
  begin(text('Look:'), picture('slow'), text('And '), picture('fox'), text('that’s all.'))
  const flushed = stream.flush()
  await vi.advanceTimersByTimeAsync(3000)
  // The wait ends after 3000 ms with the slow upload still open, so both remaining texts go out as
  // one message. The fox is queued behind that upload and follows without another final text.
  expect(said).toEqual(['draft: Look:', 'final: Look:', 'picture: slow', 'final: And that’s all.'])
  upload.resolve()
  await flushed
  expect(said.slice(4)).toEqual(['picture: fox'])
})

test('a text that is interrupted by a question goes on below it, without a word twice', async () => {
  const { said, stream, write } = open()
  await write(text('May I', 'streaming'))
  await stream.checkpoint()
  // Nothing was added since the first checkpoint, so this one sends nothing. The cut stays at part
  // 0, length 5, and the next draft starts with " have it?".
  await stream.checkpoint()
  await write(text('May I have it?', 'streaming'))
  await write(text('May I have it? Thanks.'))
  await stream.flush()
  expect(said).toEqual([
    'draft: May I',
    'final: May I',
    'draft:  have it?',
    'draft:  have it? Thanks.',
    'final:  have it? Thanks.',
  ])
})
