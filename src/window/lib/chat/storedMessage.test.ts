/*
 * Runs readStoredMessage over torn messages and one whole one. Each torn case must come back with
 * a usable id, role and parts, and with the original under damaged. Reading a structured clone of
 * that result again must change nothing.
 */
import { expect, test } from 'vitest'
import { readStoredMessage } from './storedMessage.ts'

const text = { type: 'text', text: 'Hello' }

test.each([
  ['a part without its text', { id: 'a', role: 'user', parts: [text, { type: 'text' }, null] }, 'a', 'user', [text]],
  [
    'a call without its id',
    { id: 'a', role: 'assistant', parts: [{ type: 'tool-media', state: 'x' }] },
    'a',
    'assistant',
    [],
  ],
  ['no parts at all', { id: 'a', role: 'assistant' }, 'a', 'assistant', []],
  ['figures that are none', { id: 'a', role: 'user', parts: [text], metadata: { timings: {} } }, 'a', 'user', [text]],
  ['no message', 'torn', 'damaged-3', 'assistant', []],
])('%s costs nothing else, and is kept for the file', (_, stored, id, role, parts) => {
  const read = readStoredMessage(stored, 3)
  expect(read).toMatchObject({ id, role, parts, damaged: stored })
  expect(readStoredMessage(structuredClone(read), 3)).toEqual(read)
})

test('a whole message is left as it is', () => {
  const message = { id: 'a', role: 'assistant', parts: [{ type: 'step-start' }, text], metadata: { model: 'm' } }
  // toBe asks for the very same object, not an equal copy, so a whole message can't have gained a
  // damaged key.
  expect(readStoredMessage(message, 0)).toBe(message)
})
