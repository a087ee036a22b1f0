/*
 * Checks the size and progress helpers and the time estimate, mostly from tables of inputs and
 * expected results. The estimator reads `Date.now()`, so fake timers hold the clock still, and
 * `estimates` moves it by hand before each value.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { downloadPercent, EtaEstimator, formatHumanSize, parseHumanSize, sumHumanSizes } from './figures.ts'

beforeEach(() => void vi.useFakeTimers({ now: 1000 }))
afterEach(() => void vi.useRealTimers())

/** Texts for values that come at these seconds. */
function estimates(...steps: [second: number, value: number][]): string[] {
  // One estimator serves a whole case, since each text depends on the samples before it.
  const eta = new EtaEstimator()
  return steps.map(([second, value]) => {
    vi.setSystemTime(1000 + second * 1000)
    return eta.updateAndEstimate(value)
  })
}

// In the first case the speeds are 10 per second up to 1 s and 2 per second up to 6 s. Their mean
// is 6, not weighted by duration, so the remaining 70 take 11.67 s, shown as 12s.
test.for<{ what: string; steps: [number, number][]; texts: string[] }>([
  {
    what: 'the mean speed counts, once the samples cover 5 s',
    steps: [
      [0, 10],
      [1, 20],
      [6, 30],
    ],
    texts: ['--', '--', '12s'],
  },
  {
    what: 'a value that repeats starts anew',
    steps: [
      [0, 10],
      [1, 20],
      [6, 30],
      [7, 30],
      [8, 40],
    ],
    texts: ['--', '--', '12s', '--', '--'],
  },
  {
    what: 'old samples are forgotten',
    steps: [
      [0, 0],
      [1, 50],
      [30, 60],
      [36, 62],
    ],
    texts: ['--', '--', '2s', '1m 52s'],
  },
  {
    what: 'minutes and hours',
    steps: [
      [0, 0],
      [10, 0.5],
      [20, 1],
    ],
    texts: ['--', '--', '33m 0s'],
  },
  {
    what: 'a value beyond the end',
    steps: [
      [0, 90],
      [5, 100],
      [10, 101],
    ],
    texts: ['--', '--', '--'],
  },
])('time left: $what', ({ steps, texts }) => {
  expect(estimates(...steps)).toEqual(texts)
})

const report = { repoId: 'x', percent: 50, taskPercent: 33.3, completed: 1, total: 3 }

// With a speed, the current model's 50 percent counts as half a model: 1.5 of 3 gives 50. Without
// one it adds nothing, and 1 of 3 gives 33.3.
test.for([
  [{ ...report, speed: '1M/s' }, 50],
  [report, 100 / 3],
  [{ ...report, completed: 3, percent: 100, speed: '1M/s' }, 100],
  [{ ...report, total: 0 }, 0],
  [undefined, 0],
] as const)('progress of %j is %d', ([progress, percent]) => {
  expect(downloadPercent(progress)).toBeCloseTo(percent)
})

// `1.2.3G` passes the pattern, which takes any run of digits and dots, but `Number` turns it into
// NaN.
test.for([
  ['3.20G', 3.2 * 1024 ** 3],
  ['512', 512],
  ['715B', 715],
  ['2.0 gb', 2 * 1024 ** 3],
  ['???', undefined],
  ['', undefined],
  ['1.2.3G', undefined],
] as const)('%j is %d bytes', ([text, bytes]) => {
  expect(parseHumanSize(text)).toBe(bytes)
})

// Y is the last unit, so the largest value stays at 1024 of it.
test.for([
  [0, '0B'],
  [1023, '1023B'],
  [1024, '1.00K'],
  [3.2 * 1024 ** 3, '3.20G'],
  [1024 ** 9, '1024.00Y'],
] as const)('%d bytes are %s', ([bytes, text]) => {
  expect(formatHumanSize(bytes)).toBe(text)
})

test('a total leaves out what nobody knows, and is none when nothing is known', () => {
  expect([sumHumanSizes(['1.00G', '512.00M', '512.00M', '???']), sumHumanSizes(['???', ''])]).toEqual([
    '2.00G',
    undefined,
  ])
})
