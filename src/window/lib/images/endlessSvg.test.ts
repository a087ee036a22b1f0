// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { isEndlessSvg } from './endlessSvg.ts'

/**
 * Declares the `xlink` prefix, without which the older form of reference in `levels` wouldn't
 * parse.
 */
const svg = (content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink">${content}</svg>`
/**
 * Each level uses the one before it ten times, so the parts grow about tenfold per level.
 */
const levels = (count: number) =>
  Array.from(
    { length: count },
    (_, level) => `<g id="a${level + 1}">${`<use xlink:href="#a${level}"/>`.repeat(10)}</g>`,
  )

// Two levels come to 244 parts: 1 for the root, 1 for the rectangle, then 21 and 221. The twelve
// are reversed, so references point forwards as well.
test.each([
  ['one of ten times ten parts', svg(`<rect id="a0"/>${levels(2).join('')}`), false],
  ['one that uses itself', svg('<g id="a"><use href="#a"/><use href="#gone"/></g>'), false],
  ['no drawing at all', 'text', false],
  ['one of ten to the power of twelve', svg(`<rect id="a0"/>${levels(12).toReversed().join('')}`), true],
])('a drawing without end is known before it is drawn: %s', (_, text, isEndless) =>
  expect(isEndlessSvg(text)).toBe(isEndless),
)
