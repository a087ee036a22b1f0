/*
 * Checks that a thread's lost beginning is put back and that a title is read from the first
 * message alone.
 */
import { expect, test } from 'vitest'
import { restoreMissingHistory, titleFromMessages } from './messageHistory.ts'

/**
 * Splitting an empty string gives one empty id; the filter drops it, so '' means an empty thread.
 */
const thread = (ids: string) =>
  ids
    .split(' ')
    .filter(Boolean)
    .map((id) => ({ id }))

// In the first row u2 lies at index 2 of the stored thread, so u1 and a1 go in front. At index 0,
// or when not found, the live list stands.
test.each([
  ['a window that holds only the resumed turn', 'u1 a1 u2', 'u2 a2 u3', 'u1 a1 u2 a2 u3'],
  ['a thread cut from its end', 'u1 a1 u2', 'u1', 'u1'],
  ['a list that the store never had', 'u1 a1', 'u9', 'u9'],
  ['a cleared thread', 'u1', '', ''],
  ['a new thread', '', 'u1', 'u1'],
])('the start of a thread is put back only where a view lost it: %s', (_, stored, live, merged) => {
  expect(restoreMissingHistory(thread(stored), thread(live))).toEqual(thread(merged))
})

test.each([
  [[{ metadata: { conversationTitle: 'Holiday' } }, {}], 'Holiday'],
  [[{}, { metadata: { conversationTitle: 'Not the first' } }], undefined],
  [[{ metadata: { conversationTitle: '' } }], undefined],
  [[{ metadata: { conversationTitle: 5 } }], undefined],
  [[], undefined],
])("the title is the first message's: %j", (messages: unknown[], title) => {
  expect(titleFromMessages(messages)).toBe(title)
})
