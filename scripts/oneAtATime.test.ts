/*
 * Both commands start in one process, and the list of events shows whether their work overlapped.
 */
import { expect, test } from 'vitest'
import { oneAtATime } from './oneAtATime.mjs'

test('who comes second sets up when the first is done, also when that failed', async () => {
  const events: string[] = []
  const setUp = (name: string) =>
    oneAtATime(async () => {
      events.push(`${name} begins`)
      // Gives the other command a turn, in which it could begin too early.
      await new Promise(setImmediate)
      events.push(`${name} ends`)
      throw new Error(name)
    })
  await Promise.allSettled([setUp('one'), setUp('two')])
  expect(events).toEqual(['one begins', 'one ends', 'two begins', 'two ends'])
})
