/*
 * Pins where splitText ends a chunk and where the next one starts, first with texts whose lengths
 * can be reckoned by hand, then with random ones. The random test expects no particular chunks: it
 * finds each in the text and checks that together they cover it.
 */
import { array, assert, constantFrom, integer, property, tuple } from 'fast-check'
import { expect, test } from 'vitest'
import { CHUNK_OVERLAP, CHUNK_SIZE, splitText } from './splitText.ts'

test('a text is cut between paragraphs, then lines, then words, and goes on a few words earlier', () => {
  // Each word is 9 units wide, so n of them with their blanks take 10n - 1: words 1 to 30 are 299
  // units.
  const words = (from: number, to: number) =>
    Array.from({ length: to - from + 1 }, (_, index) => String(from + index).padEnd(9, '-')).join(' ')
  const text = `\n${words(1, 30)}\n\n${words(31, 60)}\n${words(61, 140)}\n`

  // The last 64 units of the first chunk begin inside word 24, so the second starts with word 25.
  expect(splitText(text)).toEqual([
    { text: words(1, 30), lines: { from: 2, to: 2 } },
    { text: `${words(25, 30)}\n\n${words(31, 60)}`, lines: { from: 2, to: 4 } },
    { text: `${words(55, 60)}\n${words(61, 105)}`, lines: { from: 4, to: 5 } },
    { text: words(100, 140), lines: { from: 5, to: 5 } },
  ])
})

test('a sentence is whole, and a heading stays with its text', () => {
  // 192 units long: two fit into a chunk of 512, three don't.
  const sentence = `${'The sea is wide '.repeat(12).trim()}.`
  const first = `${sentence}\n${sentence}`
  const second = `How deep it is\n${sentence} ${sentence} ${sentence}`
  const texts = splitText(`${first}\n${second}`).map(({ text }) => text)
  expect(texts).toEqual([first, `How deep it is\n${sentence} ${sentence}`, sentence])
})

test('chunks are short, whole and in order, and nothing of the text is missing', async () => {
  const separators = constantFrom('', ' ', '\n', '\n\n')
  const firstLetters = constantFrom(0x4e00, 0x1f300)
  const stretch = tuple(separators, integer({ min: 0, max: 400 }), firstLetters)
  await assert(
    property(array(stretch), (stretches) => {
      // Runs on across the stretches, so a letter comes again only after 700 others, more than a
      // chunk holds, and indexOf can't mistake one place for another.
      let letters = 0
      const text = stretches
        .map(
          ([separator, length, first]) =>
            separator + Array.from({ length }, () => String.fromCodePoint(first + (letters++ % 700))).join(''),
        )
        .join('')
      const lines = text.split('\n')
      let covered = 0
      for (const {
        text: chunk,
        lines: { from, to },
      } of splitText(text)) {
        // A chunk may start 64 units before the end of the last one, or 65 where it steps out of a
        // surrogate pair.
        const start = text.indexOf(chunk, covered - CHUNK_OVERLAP - 2)
        expect([start >= 0, text.slice(covered, start).trim()]).toEqual([true, ''])
        expect([chunk.length <= CHUNK_SIZE, chunk.isWellFormed()]).toEqual([true, true])
        expect(lines.slice(from - 1, to).join('\n')).toContain(chunk)
        covered = start + chunk.length
      }
      expect(text.slice(covered).trim()).toBe('')
    }),
  )
})
