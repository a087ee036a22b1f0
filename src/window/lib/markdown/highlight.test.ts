/*
 * Checks on a faked clock when untilLost gives a highlighter up.
 */
import { expect, test, vi } from 'vitest'
import { untilLost } from './highlight.ts'

test('a grammar that has got lost in three lines colours no more', () => {
  let time = 0
  vi.spyOn(performance, 'now').mockImplementation(() => time)
  const highlight = untilLost((line, state) => {
    // 600 ms is over LOST_MS, 100 is not. The third slow line still keeps its colours; the one
    // after it is only escaped.
    time += line === 'long' ? 600 : 100
    return { html: `<b>${line}</b>`, state }
  })
  const lines = ['long', 'a', 'long', 'long', '<a>'].map((line) => highlight(line, undefined).html)
  vi.restoreAllMocks()
  expect(lines).toEqual(['<b>long</b>', '<b>a</b>', '<b>long</b>', '<b>long</b>', '&lt;a&gt;'])
})
