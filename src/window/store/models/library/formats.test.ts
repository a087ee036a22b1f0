/*
 * Checks the texts for sizes, ages and recommended settings against tables of input and expected
 * output. Ages are measured from a fixed moment that is passed in, so the results don't depend on
 * the clock.
 */
import { expect, test } from 'vitest'
import type { InferenceDefaults } from '../../../../common/types/models.ts'
import { formatBytes } from '../../../lib/bytes.ts'
import { describeInferenceDefaults, formatModifiedAt } from './formats.ts'

const GiB = 1024 ** 3

test.for([
  [undefined, '—'],
  [0, '0 B'],
  [512, '512 B'],
  [1536, '1.5 KB'],
  [2 * GiB, '2.0 GB'],
  [9.97 * GiB, '10 GB'],
  [20 * GiB, '20 GB'],
] as const)('%s bytes are %s', ([bytes, text]) => {
  expect(formatBytes(bytes)).toBe(text)
})

const MINUTE = 60_000
const now = Date.UTC(2026, 2, 4, 12)

// Each step rounds the one before: 59.5 minutes become 60, which is no longer below 60 and so
// reads as 1 hour. A time in the future is held at 0 seconds.
test.for([
  [undefined, '—'],
  [5000, 'just now'],
  [5 * MINUTE, '5m ago'],
  [59.5 * MINUTE, '1h ago'],
  [3 * 60 * MINUTE, '3h ago'],
  [2 * 24 * 60 * MINUTE, '2d ago'],
  [-5000, 'just now'],
] as const)('%s ms ago is %s', ([age, text]) => {
  expect(formatModifiedAt(age === undefined ? undefined : now - age, 'en-US', now)).toBe(text)
})

test('an old model shows its date as the language writes it', () => {
  // Months count from 0, so this is 4 March. Noon keeps that date in time zones less than twelve
  // hours from UTC.
  const time = Date.UTC(2024, 2, 4, 12)
  expect([formatModifiedAt(time, 'de', now), formatModifiedAt(time, 'en-US', now)]).toEqual(['4.3.2024', '3/4/2024'])
})

// Parts without a value leave no separator behind.
test.for<[InferenceDefaults | undefined, string]>([
  [undefined, ''],
  [{ temperature: 0.6, topP: 0.95, topK: 20 }, 'temperature 0.6, top_p 0.95, top_k 20'],
  [
    { topK: 20, thinking: { temperature: 0.6 }, instruct: { temperature: 0.7 }, reasoningEffort: 'low' },
    'top_k 20 · thinking: temperature 0.6 · instruct: temperature 0.7 · reasoning_effort low',
  ],
])('%j reads: %s', ([defaults, text]) => {
  expect(describeInferenceDefaults(defaults)).toBe(text)
})
