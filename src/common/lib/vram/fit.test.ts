/*
 * Checks the budget arithmetic on a 16 GiB card, then the bounds between the fit levels and their
 * bars.
 */
import { expect, test } from 'vitest'
import { bothFit, emptyCardBudgetBytes, fitVram, liveBudgetBytes, vramFitBars, vramFitLevel } from './fit.ts'
import { GIB } from './units.ts'

const card = 16 * GIB

test('a card offers nine tenths of itself, and never more than is free', () => {
  const resident = { memTotalBytes: card, memUsedBytes: 10 * GIB, residentEstimateBytes: 8 * GIB }
  expect(emptyCardBudgetBytes(card)).toBe(0.9 * card)
  // 16 - 10 leaves 6 GiB free; the 8 that the resident gives back make 14, still under the 14.4
  // cap. More used than the card holds yields 0, not a negative budget.
  expect([
    liveBudgetBytes({ memTotalBytes: card }),
    liveBudgetBytes({ ...resident, residentEstimateBytes: undefined }),
    liveBudgetBytes(resident),
    liveBudgetBytes({ memTotalBytes: GIB, memUsedBytes: card }),
  ]).toEqual([0.9 * card, 6 * GIB, 14 * GIB, 0])
  expect(fitVram(8 * GIB, resident)).toEqual({
    requiredBytes: 8 * GIB,
    emptyCardBudgetBytes: 0.9 * card,
    liveBudgetBytes: 14 * GIB,
    fitsEmptyCard: true,
    fitsLive: true,
  })
  // The host keeps 4 of its 10 GiB, so 8 fails and 4 passes.
  expect([8, 4].map((size) => fitVram(size * GIB, { memTotalBytes: card, hostFreeBytes: 10 * GIB }).fitsHost)).toEqual([
    false,
    true,
  ])
  expect([
    bothFit(8 * GIB, 7 * GIB, { memTotalBytes: card, memUsedBytes: GIB }),
    bothFit(8 * GIB, 4 * GIB, { memTotalBytes: card }),
  ]).toEqual([false, true])
})

const usable = 10_000
const easy = usable * 0.7

// Each bound belongs to the better side: 3,500 is one bar, 7,000 still easy.
test.each([
  [easy / 2, 'easy', 1],
  [easy / 2 + 1, 'easy', 2],
  [easy, 'easy', 2],
  [easy + 1, 'tight', 3],
  [usable, 'tight', 3],
  [usable + 1, 'over', 3],
])('%d of 10,000 bytes is %s, with %d bars', (required, level, bars) => {
  expect([vramFitLevel(required, usable), vramFitBars(required, usable)]).toEqual([level, bars])
})

// 0 <= 0 would otherwise count as easy.
test('nothing fits where nothing is free', () => {
  expect(vramFitLevel(0, 0)).toBe('over')
})
