/*
 * Feeds shortened runtime events to a fresh translator and compares the chunks that it emits, in
 * order. The cases follow parts through opening and closing, tool calls from their first written
 * characters to their result, and replies that are asked for again. Some cases also call the
 * translator's closing methods after the last event, since those settle whatever is still open.
 */
import { expect, test } from 'vitest'
import type { ZmbxUiMessageChunk } from '../../../common/types/message.ts'
import { createStreamTranslator, type TranslatedEvent } from './translator.ts'

/** Events in short: only what the translator reads of them. */
function translate(events: object[], end?: (translator: ReturnType<typeof createStreamTranslator>) => void) {
  const chunks: ZmbxUiMessageChunk[] = []
  const progress: unknown[] = []
  // Each reading of the clock moves it by 500, so the first gives 1000 and the second 1500. Times
  // in the expectations therefore count readings, and one more call of `now` in the translator
  // would shift them.
  let time = 500
  const translator = createStreamTranslator({
    emit: (chunk) => void chunks.push(chunk),
    onToolProgress: (told) => void progress.push(told),
    now: () => (time += 500),
  })
  for (const event of events) translator.handle(event as TranslatedEvent)
  end?.(translator)
  return { chunks, types: chunks.map(({ type }) => type), progress }
}

/**
 * `more` comes last, so a case can replace the content index or the partial message. The empty
 * partial stands for a call that has no name yet.
 */
const said = (type: string, more: object = {}) => ({
  type: 'message_update',
  assistantMessageEvent: { type, contentIndex: 0, partial: { content: [] }, ...more },
})
const start = { type: 'message_start' }
const end = { type: 'message_end' }
const reasoningEnd = (reasoningStarted: number, reasoningFinished: number) =>
  expect.objectContaining({
    type: 'reasoning-end',
    providerMetadata: { zmbx: { reasoningStarted, reasoningFinished } },
  })

test('each message has parts of its own, also when a closing event is lost', () => {
  // No `text_start` or `text_end` is sent: the first delta has to open the block, and
  // `message_end` has to close it.
  const text = (delta: string) => [start, said('text_delta', { delta }), end]
  const { chunks, types } = translate([{ type: 'turn_start' }, ...text('Hel'), ...text('lo')])
  expect(types).toEqual([
    'start',
    'start-step',
    ...['text-start', 'text-delta', 'text-end'],
    ...['text-start', 'text-delta', 'text-end'],
  ])
  // Both messages use content index 0, so the ids differ only by the message count: text-1-0 and
  // text-2-0.
  expect(new Set(chunks.flatMap((chunk) => ('id' in chunk ? [chunk.id] : []))).size).toBe(2)
})

test.each([
  ['an answer', said('text_delta', { contentIndex: 1, delta: 'So' })],
  ['a tool call that is written', said('toolcall_delta', { contentIndex: 1, delta: '{' })],
  ['a tool that runs', { type: 'tool_execution_start', toolCallId: 'c', toolName: 't', args: {} }],
])('thinking has ended when %s begins, however late the server says so', (_what, next) => {
  const { chunks } = translate([start, said('thinking_delta', { delta: 'Hm' }), next, said('thinking_end'), end])
  // Exactly one end is expected: the late `thinking_end` finds the block already closed and must
  // emit nothing.
  expect(chunks.filter(({ type }) => type === 'reasoning-end')).toEqual([reasoningEnd(1000, 1500)])
})

test('a call shows while it is written, with what came before its name', () => {
  const named = { content: [{ type: 'toolCall', id: 'c', name: 'write' }] }
  const unnamed = { content: [{ type: 'toolCall', id: '', name: '' }] }
  const { chunks } = translate([
    start,
    said('toolcall_start', { partial: unnamed }),
    said('toolcall_delta', { partial: unnamed, delta: '{"pa' }),
    said('toolcall_delta', { partial: named, delta: 'th"' }),
    said('toolcall_delta', { partial: named, delta: ':1}' }),
    end,
    { type: 'tool_execution_start', toolCallId: 'c', toolName: 'write', args: { path: 1 } },
    { type: 'tool_execution_update', toolCallId: 'c', toolName: 'write', partialResult: { content: [] } },
    { type: 'tool_execution_end', toolCallId: 'c', isError: true, result: { content: [] } },
  ])
  // The first two chunks are 'start' and 'start-step'. '{"pa' is held back until the id and name
  // arrive, then goes out joined with 'th"' as one delta. The update without text emits no chunk,
  // and the error without text gets the fallback words.
  expect(chunks.slice(2)).toEqual([
    { type: 'tool-input-start', toolCallId: 'c', toolName: 'write', dynamic: true },
    { type: 'tool-input-delta', toolCallId: 'c', inputTextDelta: '{"path"' },
    { type: 'tool-input-delta', toolCallId: 'c', inputTextDelta: ':1}' },
    { type: 'tool-input-available', toolCallId: 'c', toolName: 'write', input: { path: 1 }, dynamic: true },
    { type: 'tool-output-error', toolCallId: 'c', errorText: 'Tool execution failed.', dynamic: true },
  ])
})

test('a call that was written and never ran is settled when the turn ends', () => {
  const partial = { content: [{ type: 'toolCall', id: 'c', name: 'write' }] }
  const events = [start, said('toolcall_delta', { partial, delta: '{' })]
  // `fail` settles the call before it emits the error, and closes no step; `finish` below does
  // close it.
  expect(translate(events, (translator) => translator.fail('Broken')).chunks.slice(-2)).toEqual([
    expect.objectContaining({ type: 'tool-input-error', errorText: 'Turn ended before the tool call ran.' }),
    { type: 'error', errorText: 'Broken' },
  ])
  expect(translate(events, (translator) => translator.finish({})).types.slice(-3)).toEqual([
    'tool-input-error',
    'finish-step',
    'finish',
  ])
})

test('notices stand apart, and what says nothing is left out', () => {
  // Neither event adds a chunk: the first isn't handled, and the retry finds no reply to mark. The
  // empty notice returns before it could open a step.
  const told = translate([{ type: 'queue_update' }, { type: 'auto_retry_start' }], (translator) => {
    translator.notice('')
    translator.notice('Note')
    translator.finish({})
  })
  expect(told.types).toEqual(['start', 'start-step', 'text-start', 'text-delta', 'text-end', 'finish-step', 'finish'])
  // With no step opened, there is none to finish.
  expect(translate([], (translator) => translator.finish({})).types).toEqual(['start', 'finish'])
})

test.each([
  ['broke off', { type: 'auto_retry_start' }],
  ['had no room in the context', { type: 'compaction_end', willRetry: true }],
])('a reply that %s and is asked for again is marked with all its parts', (_why, again) => {
  // The second `again` comes without a `compaction_start`, so it marks the reply but shows no
  // compaction.
  const broken = [
    start,
    said('text_delta', { delta: 'Half' }),
    said('toolcall_start', {
      contentIndex: 1,
      partial: { content: [{}, { type: 'toolCall', id: 'c', name: 'write' }] },
    }),
    end,
    again,
  ]
  const { chunks } = translate([start, said('text_delta', { delta: 'First' }), end, ...broken, ...broken.slice(0, 2)])
  // The range counts parts from 0 and excludes its end. The step is 0 and 'First' is 1, so the
  // broken reply begins at 2; its text and its call make the size 4. The text of the new attempt
  // comes after that and stays outside.
  expect(chunks.filter(({ type }) => type === 'message-metadata')).toEqual([
    { type: 'message-metadata', messageMetadata: { abandoned: [[2, 4]] } },
  ])
})
