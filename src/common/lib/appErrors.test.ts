/*
 * Follows an `AppError` from its making, through JSON to another process, to the text read out of
 * it. The frozen clock and the circular record below are shared by the tests.
 */
import { expect, test, vi } from 'vitest'
import {
  createAppError,
  createCancellation,
  deserializeAppError,
  extractMessage,
  isCancellation,
  serializeAppError,
} from './appErrors.ts'

// Building and deserializing both read `Date.now()`, so exact comparison of timestamps needs a
// clock that stands still.
vi.useFakeTimers({ now: 1000 })

/**
 * `JSON.stringify` throws on it, which leads into the catch branches of `canCross` and
 * `extractMessage`.
 */
const circular: Record<string, unknown> = {}
circular.itself = circular

test('a failure needs only its text and what it is about', () => {
  expect(createAppError({ userMessage: 'x', category: 'model' })).toStrictEqual({
    code: 'model/unspecified',
    category: 'model',
    severity: 'error',
    surface: 'toast',
    userMessage: 'x',
    technicalMessage: 'x',
    context: {},
    recoverable: true,
    timestamp: 1000,
  })
})

// Serializing leaves out `cause` and puts `{}` for a context that JSON refuses; the code survives,
// and `isCancellation` goes by that.
test('a cancellation stays one across the wire, whatever it carries', () => {
  const cancellation = createCancellation({ userMessage: 'Declined', context: circular, cause: new Error('no') })
  const arrived = deserializeAppError(JSON.parse(JSON.stringify(serializeAppError(cancellation))))
  expect(isCancellation(arrived)).toBe(true)
  expect(arrived).toMatchObject({ technicalMessage: 'Declined', surface: 'silent', context: {}, timestamp: 1000 })
  expect(isCancellation(new Error('user/cancelled'))).toBe(false)
})

// A numeric `message` is passed over for `error`. JSON gives undefined for a symbol, hence the
// fallback to `String`.
test.each([
  [undefined, 'Unknown error'],
  ['as it is', 'as it is'],
  [createAppError({ userMessage: 'friendly', technicalMessage: 'ENOSPC' }), 'ENOSPC'],
  [new TypeError('broken'), 'broken'],
  [new Error("Error invoking remote method 'mcp:list': Error: The disk is full."), 'The disk is full.'],
  [{ message: 'of a record', error: 'not this' }, 'of a record'],
  [{ message: 5, error: 'of an answer' }, 'of an answer'],
  [{ status: 500 }, '{"status":500}'],
  [circular, '[object Object]'],
  [Symbol('odd'), 'Symbol(odd)'],
])('the readable text of %o is %s', (failure, text) => {
  expect(extractMessage(failure)).toBe(text)
})
