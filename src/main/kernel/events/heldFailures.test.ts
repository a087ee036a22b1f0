/*
 * Checks that failures told before the release wait and then leave in order, that later ones pass
 * straight through, and that a second release repeats nothing.
 */
import { expect, test } from 'vitest'
import { createHeldFailures } from './heldFailures.ts'

test('what happens before the window listens is told in order, once', () => {
  const told: string[] = []
  const failures = createHeldFailures(({ userMessage }) => void told.push(userMessage))
  failures.tell({ userMessage: 'first' })
  failures.tell({ userMessage: 'second' })
  expect(told).toEqual([])
  failures.release()
  failures.tell({ userMessage: 'third' })
  failures.release()
  expect(told).toEqual(['first', 'second', 'third'])
})
