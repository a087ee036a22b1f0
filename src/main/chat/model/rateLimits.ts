/**
 * Providers let through only so much in a minute, and mostly say when they take more: the request waits for that, and its user
 * is told until when. A quota that is used up comes with the same status, and no waiting helps there.
 */
import { codedTextOf, labelled } from '../../../common/lib/codedTexts.ts'
import type { Orchestrator } from '../../kernel/orchestrator/orchestrator.ts'
import { KEEPS_PLACE_MS } from '../../kernel/orchestrator/textRequests.ts'
import type { ChatToolActivities } from '../tools/activities.ts'
import type { ChatModelOptions } from './chatModels.ts'
import type { Reply } from './refusal.ts'
import { refusesPrompt } from './refusedSettings.ts'

export interface RateLimitDeps
  extends Pick<ChatToolActivities, 'trackChatToolActivity'>, Pick<Orchestrator, 'yieldPlaceOf' | 'reclaimPlaceOf'> {
  /** Rejects as soon as the signal fires. */
  sleep(ms: number, signal?: AbortSignal): Promise<unknown>
}

const TOO_MANY = 429
/** Mostly over with the next try. */
const PASSING = [500, 502, 503, 504, 529]
const USED_UP = /insufficient_quota|exceeded your current quota|billing|credits?\b|balance/i
const LONGEST_WAIT_MS = 60 * 60 * 1000
const LONGEST_PAUSE_MS = 60_000
/** About a minute in all, with pauses that double. */
const TRIES_UNTOLD = 5
const TRIES_PASSING = 2

interface Asker extends ChatModelOptions {
  signal?: AbortSignal | null
  /** The provider has answered this turn before, and tools may have done much since: a lost connection is mostly soon back. */
  hasAnswered: boolean
}

/** Answers what the provider says in the end. */
export async function askPatiently(
  ask: () => Promise<Reply>,
  { trackChatToolActivity, sleep, yieldPlaceOf, reclaimPlaceOf }: RateLimitDeps,
  { signal, conversationKey, needsTools, hasAnswered }: Asker,
): Promise<Reply> {
  let waited = 0
  for (let tries = 0; ; tries += 1) {
    const reply = await ask().catch((error: unknown): Reply => {
      const isLost = codedTextOf(error)?.code === 'server/unreachable'
      if (!isLost || !hasAnswered || needsTools || tries >= TRIES_PASSING) throw error
      return { response: new Response(null, { status: 503 }) }
    })
    const { status, headers } = reply.response
    const words = reply.refusal?.words ?? ''
    if ((status !== TOO_MANY && !PASSING.includes(status)) || refusesPrompt(words)) return reply
    const told = toldPause(headers, words)
    const isPassing = told === undefined && status !== TOO_MANY
    // Agents try again by themselves.
    if (isPassing && (needsTools || tries >= TRIES_PASSING)) return reply
    const isUsedUp = words.includes('insufficient_quota') || (told === undefined && !isPassing && USED_UP.test(words))
    const own = Math.min(1000 * 2 ** (tries + 1), LONGEST_PAUSE_MS)
    // Who says "now" time and again doesn't mean it.
    const pause = told === undefined || tries > 0 ? Math.max(told ?? 0, own) : told
    waited += pause
    if (isUsedUp || waited > LONGEST_WAIT_MS || (told === undefined && tries >= TRIES_UNTOLD)) {
      // OpenAI's client asks by this header whether another try makes sense, and so do agents.
      headers.set('x-should-retry', 'false')
      return reply
    }
    if (conversationKey && pause > KEEPS_PLACE_MS) yieldPlaceOf(conversationKey)
    const time = clockTime(new Date(Date.now() + pause))
    await trackChatToolActivity(
      { category: 'inference', conversationKey, ...labelled('doing/wait-for-provider', { time }) },
      () => sleep(pause, signal ?? undefined),
    )
    if (conversationKey) await reclaimPlaceOf(conversationKey, signal ?? undefined)
  }
}

/** In milliseconds. */
function toldPause(headers: Headers, words: string): number | undefined {
  const exact = Number(headers.get('retry-after-ms') ?? NaN)
  if (exact >= 0) return exact
  const after = headers.get('retry-after')
  if (after) {
    const ms = Number(after) >= 0 ? Number(after) * 1000 : Date.parse(after) - Date.now()
    if (Number.isFinite(ms)) return Math.max(ms, 0)
  }
  const [, duration] =
    /(?:(?:try again|retry|wait)[^\d"]{0,20}|"retryDelay": ?")((?:[\d.]+ ?(?:h|ms|m|s)[a-z]* ?)+)/i.exec(words) ?? []
  return duration === undefined ? undefined : durationOf(duration)
}

const UNITS: Record<string, number> = { ms: 1, s: 1000, m: 60_000, h: 3_600_000 }

/** "1m12.5s", "20ms", "60 seconds" */
function durationOf(text: string): number {
  const parts = text.toLowerCase().matchAll(/([\d.]+) ?(ms|milli|h|m|s)/g)
  const ms = parts.map(([, count, unit]) => Number(count) * (UNITS[unit] ?? 1))
  return Math.ceil(ms.reduce((sum, part) => sum + part, 0))
}

/** The next full minute, as the clocks in the user's window say it. */
function clockTime(date: Date): string {
  const minute = new Date(Math.ceil(date.getTime() / 60_000) * 60_000)
  return [minute.getHours(), minute.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':')
}
