/*
 * Hands one write per table row to a fresh forwarder and compares the errors that the store then
 * holds with the row's expected messages. A row with an empty list must leave no error behind, and
 * a refusal without a reason falls back to the technical message.
 */
import { flushPromises } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test, vi } from 'vitest'
import { useErrors } from '../errors.ts'
import { makeForwardPersist } from './forwardPersist.ts'

beforeEach(() => {
  setActivePinia(createPinia())
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

test.each([
  [
    'throws before it answers',
    () => {
      throw new Error('a cycle')
    },
    ['a cycle'],
  ],
  ['is rejected', () => Promise.reject(new Error('no bridge')), ['no bridge']],
  ['is refused', async () => ({ success: false, error: 'disk full' }), ['disk full']],
  ['is refused without a reason', async () => ({ success: false }), ['saving failed']],
  ['succeeds', async () => ({ success: true }), []],
  ['answers nothing', () => undefined, []],
])('a write that %s is reported once, and never reaches its caller', async (_, write, messages) => {
  makeForwardPersist({ code: 'notes/persist-failed', technicalMessage: 'saving failed' })(write)
  // The forwarder returns nothing to wait for, so pending promises are drained before the error
  // store is read.
  await flushPromises()
  expect(useErrors().recentErrors.map(({ code, surface, userMessage }) => [code, surface, userMessage])).toEqual(
    messages.map((message) => ['notes/persist-failed', 'silent', message]),
  )
})
