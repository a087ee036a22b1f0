/*
 * Checks that pieces keep within the limit, break between sentences where they can, and lose no
 * words.
 */
import { expect, test } from 'vitest'
import { cutText } from './cutText.ts'

test('a long text is cut between its sentences, and an endless one between its words', () => {
  // 591 letters, so two of them don't fit into 1000 and each becomes a piece.
  const sentence = `${'The keeper counts the ships, '.repeat(20)}and sleeps.`
  expect(cutText(`${sentence} ${sentence}\n\n${sentence}`, 1000)).toEqual([sentence, sentence, sentence])
  const pieces = cutText('ships '.repeat(1000), 1000)
  expect([pieces.join(' '), Math.max(...pieces.map(({ length }) => length))]).toEqual([
    'ships '.repeat(1000).trim(),
    expect.toSatisfy((longest: number) => longest <= 1000),
  ])
  expect(cutText('One. Two.', 1000)).toEqual(['One. Two.'])
})
