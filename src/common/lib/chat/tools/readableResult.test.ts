/*
 * Checks that structured data is dropped only when the text or file parts already say all of it,
 * and that sound data gives way to a short note. Each row of the table runs twice, bare and inside
 * an outer record.
 */
import { expect, test } from 'vitest'
import { readableResult } from './readableResult.ts'

const text = (...texts: string[]) => texts.map((one) => ({ type: 'text', text: one }))
const sound = { type: 'audio', data: 'A'.repeat(600), mimeType: 'audio/wav' }
const named = { ...sound, data: '(a file, not shown here)' }

test.each<[string, result: object, read: object]>([
  ['a text', { content: text('Hello'), structuredContent: { content: 'Hello' } }, { content: text('Hello') }],
  [
    'data written out',
    { content: text('{\n  "a": 1,\n  "b": [2]\n}'), structuredContent: { a: 1, b: [2] } },
    { content: text('{\n  "a": 1,\n  "b": [2]\n}') },
  ],
  [
    'a list, a part for each',
    { content: text('{"a":1}', '{"a":2}'), structuredContent: { result: [{ a: 1 }, { a: 2 }] } },
    { content: text('{"a":1}', '{"a":2}') },
  ],
  ['a file', { content: [sound], structuredContent: { content: [sound] } }, { content: [named] }],
])('a model reads %s once', (_case, result, read) => {
  expect(readableResult(result)).toEqual(read)
  // The outer record has no `content` that could repeat the data, so the trimming steps into
  // `structuredContent` and works on the inner result.
  expect(readableResult({ isError: false, structuredContent: result })).toEqual({
    isError: false,
    structuredContent: read,
  })
})

test('data that the texts only sum up stays', () => {
  const result = { content: text('2 rows'), structuredContent: { rows: [{ a: 1 }, { a: 2 }] } }
  expect(readableResult(result)).toEqual(result)
  // An empty list would pass as said, because `every` holds for it. The data stays because a
  // result without parts is never compared.
  expect(readableResult({ structuredContent: { rows: [] }, content: [] })).toEqual({
    structuredContent: { rows: [] },
    content: [],
  })
})
