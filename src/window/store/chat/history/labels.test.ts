/*
 * Checks the label functions at the values where their wording changes. The expected strings are
 * the English texts even where a German locale is passed: the locale only steers plural rules and
 * date formats.
 */
import { expect, test } from 'vitest'
import { dayLabel, pausedStatusLabel, queueOrdinal, relativeTime } from './labels.ts'

test('places in a queue are written as each language does', () => {
  expect([1, 2, 3, 4, 11, 12, 13, 21, 22].map((place) => queueOrdinal(place, 'en-US')).join(' ')).toBe(
    '1st 2nd 3rd 4th 11th 12th 13th 21st 22nd',
  )
  // German has a single ordinal category, and an invalid locale throws inside `Intl`; both end at
  // the general pattern.
  expect([queueOrdinal(1, 'de'), queueOrdinal(1, 'no such locale')]).toEqual(['1th', '1th'])
})

test('a paused session says what it waits for', () => {
  expect([
    pausedStatusLabel(undefined),
    pausedStatusLabel({ kind: 'confirmation' }),
    pausedStatusLabel({ kind: 'download', summary: 'Big model' }),
  ]).toEqual([
    { label: 'Waiting for you' },
    { label: 'Waiting for you: a confirmation', short: 'a confirmation' },
    { label: 'Waiting for you: a model download · Big model', short: 'a model download' },
  ])
})

// Rounding moves each border half a unit down: 30 s is 0.5 min and rounds to 1, and 23.5 h rounds
// to 24 and so to a day.
test.each([
  [-5, 'just now'],
  [29, 'just now'],
  [30, '1 min ago'],
  [59 * 60 + 30, '1 h ago'],
  [23.5 * 3600, '1 d ago'],
  [40 * 3600, '2 d ago'],
])('%d seconds ago reads "%s"', (seconds, text) => {
  expect(relativeTime(0, seconds * 1000)).toBe(text)
})

test('days are named by the calendar, not by hours', () => {
  const at = (day: number, hour: number) => new Date(2026, 0, day, hour).getTime()
  // At 01:00, 23:00 of the day before is only two hours ago, yet already 'Yesterday'.
  const now = at(6, 1)
  expect([dayLabel(at(6, 0), now, 'de'), dayLabel(at(5, 23), now, 'de'), dayLabel(at(4, 23), now, 'de')]).toEqual([
    'Today',
    'Yesterday',
    'So., 4. Jan.',
  ])
})
