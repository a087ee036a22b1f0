/*
 * Checks that a tool's answer comes down to its final value, whether it is plain, pending or a
 * sequence.
 */
import { expect, test } from 'vitest'
import { awaitToolExecute } from './awaitToolExecute.ts'

async function* progress(...items: unknown[]) {
  for (const item of items) {
    // Thrown instead of yielded, so that a sequence can fail midway, after items have already been
    // received.
    if (item instanceof Error) throw item
    yield item
  }
}

test.each([
  ['a plain value', { images: [1] }, { images: [1] }],
  ['a pending value', Promise.resolve(['a']), ['a']],
  ['a sequence', progress({ images: [] }, { images: ['done'] }), { images: ['done'] }],
  ['an empty sequence', progress(), undefined],
])('a tool answers %s', async (_, result, value) => {
  expect(await awaitToolExecute(result)).toEqual(value)
})

test('a failure inside a sequence reaches the caller', async () => {
  await expect(awaitToolExecute(progress('half', new Error('no GPU')))).rejects.toThrow('no GPU')
})
