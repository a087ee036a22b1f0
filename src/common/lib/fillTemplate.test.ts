/*
 * One call shows that a 0 is filled in, while unknown keys and inherited names stay.
 */
import { expect, test } from 'vitest'
import { fillTemplate } from './fillTemplate.ts'

test('a template keeps what has no value, and never fills a filled text again', () => {
  expect(fillTemplate('{a} {b} {c} {not a key} {toString}', { a: 0, b: '{a}' })).toBe(
    '0 {a} {c} {not a key} {toString}',
  )
})
