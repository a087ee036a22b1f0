/*
 * Checks when a scheduled agent runs next, which schedules are refused, and how the next run is
 * told. The zone is fixed before each test, so that local times and the change of the clocks come
 * out the same on every computer.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AgentTaskSchedule } from '../../../common/types/agent.ts'
import { describeNextRun, nextSlotAfter, scheduleProblem } from './schedule.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
/**
 * Months count from zero, so this is 1 May. It is in UTC because it is computed before the zone is
 * set.
 */
const now = Date.UTC(2026, 4, 1, 12)

// The clocks go forward there on 29 March 2026, from two to three in the morning.
beforeEach(() => void vi.stubEnv('TZ', 'Europe/Berlin'))
afterEach(() => void vi.unstubAllEnvs())

const every = (count: number, unit: AgentTaskSchedule['unit'], startAt: number): AgentTaskSchedule => ({
  every: count,
  unit,
  startAt,
  enabled: true,
})

// Slots count from the start, not from the time asked. Begun 5.25 hours ago, every 2 hours, the
// fourth slot lies 6 hours after the start, 45 minutes ahead. A slot exactly at `after` is already
// past, hence 10 minutes in the third case.
test.each([
  { schedule: every(2, 'hours', now + 30 * MINUTE), after: now, next: now + 30 * MINUTE },
  { schedule: every(2, 'hours', now - 5.25 * HOUR), after: now, next: now + 45 * MINUTE },
  { schedule: every(10, 'minutes', now), after: now, next: now + 10 * MINUTE },
  { schedule: every(10, 'minutes', now - 123 * MINUTE), after: now, next: now + 7 * MINUTE },
])('fixed intervals: $schedule.every $schedule.unit', ({ schedule, after, next }) => {
  expect(nextSlotAfter(schedule, after)).toBe(next)
})

test.each([
  { unit: 'days', count: 1, asked: '2026-03-30T07:00', next: '2026-03-30T08:00' },
  { unit: 'weeks', count: 1, asked: '2026-03-30T12:00', next: '2026-04-04T08:00' },
  { unit: 'hours', count: 24, asked: '2026-03-30T07:00', next: '2026-03-30T09:00' },
  // Weeks of sleep later it is still found at once.
  { unit: 'days', count: 1, asked: '2026-11-02T08:00', next: '2026-11-03T08:00' },
] as const)('over a change of the clocks, every $count $unit', ({ unit, count, asked, next }) => {
  // Parsed inside the test, once the zone is set. Days and weeks keep 08:00 on the clock, while 24
  // hours are real hours and land on 09:00 after the change.
  const schedule = every(count, unit, new Date('2026-03-28T08:00').getTime())
  expect(nextSlotAfter(schedule, new Date(asked).getTime())).toBe(new Date(next).getTime())
})

test('a time of day that the clocks skip moves forward, for that day only', () => {
  const schedule = every(1, 'days', new Date('2026-03-27T02:30').getTime())
  const skipped = nextSlotAfter(schedule, new Date('2026-03-28T12:00').getTime())
  expect(skipped).toBe(new Date('2026-03-29T03:30').getTime())
  // Asked from the moved 03:30 slot, the answer returns to 02:30, so the shift does not carry
  // over.
  expect(nextSlotAfter(schedule, skipped)).toBe(new Date('2026-03-30T02:30').getTime())
})

// Five minutes is the shortest interval accepted. When count and start are both unusable, the
// count is reported.
test.each([
  { schedule: every(5, 'minutes', now), problem: undefined },
  { schedule: every(4, 'minutes', now), problem: 'too-short' },
  { schedule: every(0, 'minutes', now), problem: 'invalid-count' },
  { schedule: every(1.5, 'days', now), problem: 'invalid-count' },
  { schedule: every(NaN, 'days', NaN), problem: 'invalid-count' },
  { schedule: every(1e10, 'weeks', now), problem: 'invalid-count' },
  { schedule: every(1, 'days', NaN), problem: 'missing-start' },
])('$schedule.every $schedule.unit from $schedule.startAt: $problem', ({ schedule, problem }) => {
  expect(scheduleProblem(schedule)).toBe(problem)
})

test('the next run is told by its day', () => {
  const noon = new Date('2026-05-01T12:00').getTime()
  // Some ICU versions put a narrow no-break space before AM and PM; it is evened out here.
  const told = (time: string) => describeNextRun(new Date(time).getTime(), noon, 'en-US').replaceAll('\u202f', ' ')
  expect(told('2026-05-01T07:05')).toBe('today at 07:05 AM')
  expect(told('2026-05-02T18:00')).toBe('tomorrow at 06:00 PM')
  expect(told('2026-05-03T07:00')).toBe('May 3, 2026, 7:00 AM')
})
