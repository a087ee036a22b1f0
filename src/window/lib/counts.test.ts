/*
 * Checks the count formatting against what `Intl` writes in English, and then the marks that
 * German puts in.
 */
import { expect, test } from 'vitest'
import german from '../i18n/de.json'
import { compactCount, groupedCount } from './counts.ts'
import { localFigure, showLanguage } from './texts.ts'

test('counts are written as the browser would write them in English', () => {
  const compact = new Intl.NumberFormat('en-US', { notation: 'compact' })
  // Most values sit at rounding edges: 999_499 stays 999K, but 999_500 would round to 1000K and so
  // moves up to 1M.
  const counts = [0, 7, 999, 1000, 1049, 1050, 1150, 4096, 4350, 9949, 9950, 32_768, 999_499, 999_500, 1_048_576, 2e9]
  expect(counts.map((count) => [compactCount(count), groupedCount(count)])).toEqual(
    counts.map((count) => [compact.format(count), count.toLocaleString('en-US')]),
  )
})

test('figures have the marks of the language, but for short counts of tokens', () => {
  showLanguage(german)
  try {
    expect([compactCount(1500), groupedCount(32_768), localFigure('0.5 / 2.5 GB')]).toEqual([
      '1.5K',
      '32.768',
      '0,5 / 2,5 GB',
    ])
  } finally {
    // In `finally`, so that German doesn't outlast a failed expectation.
    showLanguage(null)
  }
})
