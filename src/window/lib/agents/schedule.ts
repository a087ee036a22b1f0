/**
 * When a scheduled agent runs. Minutes and hours are fixed lengths; days and weeks follow the calendar, so that a daily run
 * keeps its time of day when the clocks change. Times are milliseconds since 1970.
 */
import {
  MIN_SCHEDULE_MINUTES,
  type AgentTaskSchedule,
  type AgentTaskScheduleUnit,
} from '../../../common/types/agent.ts'
import { t } from '../texts.ts'

export type ScheduleProblem = 'invalid-count' | 'too-short' | 'missing-start'

const UNIT_MS: Record<AgentTaskScheduleUnit, number> = {
  minutes: 60_000,
  hours: 3_600_000,
  days: 86_400_000,
  weeks: 604_800_000,
}
/** The last moment that a date can hold. */
const END_OF_TIME = 8.64e15

/** The first one found. A count may arrive as not-a-number, and so may a start. */
export function scheduleProblem({ every, unit, startAt }: AgentTaskSchedule): ScheduleProblem | undefined {
  if (!Number.isInteger(every) || every < 1) return 'invalid-count'
  // Nobody means an interval that runs out of dates.
  if (Math.max(startAt || 0, Date.now()) + 2 * scheduleIntervalMs(every, unit) > END_OF_TIME) return 'invalid-count'
  if (unit === 'minutes' && every < MIN_SCHEDULE_MINUTES) return 'too-short'
  return Number.isFinite(startAt) ? undefined : 'missing-start'
}

/** Without changes of the clock. */
function scheduleIntervalMs(every: number, unit: AgentTaskScheduleUnit): number {
  return every * UNIT_MS[unit]
}

/** The first slot that is later than `after`; one exactly then has passed. */
export function nextSlotAfter(schedule: AgentTaskSchedule, after: number): number {
  const { every, unit, startAt } = schedule
  if (startAt > after) return startAt
  const interval = scheduleIntervalMs(every, unit)
  const passed = Math.floor((after - startAt) / interval)
  if (unit === 'minutes' || unit === 'hours') return startAt + (passed + 1) * interval
  // A changed clock puts the estimate off by one at most.
  let slot = passed
  while (calendarSlot(schedule, slot) <= after) slot++
  while (slot > 0 && calendarSlot(schedule, slot - 1) > after) slot--
  return calendarSlot(schedule, slot)
}

/** One interval from now, until the user says otherwise. */
export function defaultScheduleStart(every: number, unit: AgentTaskScheduleUnit, now: number): number {
  return now + scheduleIntervalMs(Number.isInteger(every) && every >= 1 ? every : 1, unit)
}

/** For a field of date and time, to the minute; empty when there is no such date. */
export function localInputTime(time: number): string {
  const date = new Date(time)
  if (Number.isNaN(date.getTime())) return ''
  const two = (value: number) => String(value).padStart(2, '0')
  const day = [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())].join('-')
  return `${day}T${two(date.getHours())}:${two(date.getMinutes())}`
}

export function describeNextRun(at: number, now: number, locale: string): string {
  const time = new Intl.DateTimeFormat(locale, { hour: '2-digit', minute: '2-digit' }).format(at)
  const days = calendarDay(at) - calendarDay(now)
  if (days === 0) return t('AGENT_TASKS_NEXT_RUN_TODAY', { time })
  if (days === 1) return t('AGENT_TASKS_NEXT_RUN_TOMORROW', { time })
  return new Intl.DateTimeFormat(locale, { dateStyle: 'medium', timeStyle: 'short' }).format(at)
}

/** A local time that a change of the clock skips moves forward; of one that comes twice it is the first. */
function calendarSlot({ every, unit, startAt }: AgentTaskSchedule, slot: number): number {
  const date = new Date(startAt)
  date.setDate(date.getDate() + slot * every * (unit === 'weeks' ? 7 : 1))
  return date.getTime()
}

function calendarDay(time: number): number {
  const date = new Date(time)
  return Math.round(Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / UNIT_MS.days)
}
