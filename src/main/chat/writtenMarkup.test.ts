/*
 * Streams a text in pieces through the filter and compares what comes out, joined, so it doesn't
 * matter how the filter cuts its own pieces.
 */
import type { TextStreamPart, ToolSet } from 'ai'
import { expect, test } from 'vitest'
import { withoutWrittenCalls } from './writtenMarkup.ts'

// The second text ends in '<', which could begin a call: it is held back until `text-end` releases
// it.
test.each([
  ['a call of the last step', true, ['All done. <tool', '_call>\n<function=', 'read>…</tool_call>'], 'All done. '],
  ['a text that only looks like one', true, ['a <t', 'able> and [TO', 'DO] and <'], 'a <table> and [TODO] and <'],
  ['an answer about such calls, in any other step', false, ['Write <tool_call>.'], 'Write <tool_call>.'],
])('%s', async (_, isLastStep, pieces, shown) => {
  const parts: TextStreamPart<ToolSet>[] = [
    { type: 'text-start', id: '1' },
    ...pieces.map((text) => ({ type: 'text-delta' as const, id: '1', text })),
    { type: 'text-end', id: '1' },
  ]
  const passed = ReadableStream.from(parts).pipeThrough(withoutWrittenCalls(() => isLastStep))
  let text = ''
  for await (const part of passed) if (part.type === 'text-delta') text += part.text
  expect(text).toBe(shown)
})
