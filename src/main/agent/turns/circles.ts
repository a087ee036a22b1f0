/**
 * Small models, and large ones on a bad day, make the same call again and again, whatever it answers. Nothing would end that
 * but a full context, and everybody else waits meanwhile. Whoever looks whether a job is done, or adds one line after the
 * other, does the same for a while, so it takes time until it counts as a circle.
 */
import { createHash } from 'node:crypto'
import type { TranslatedEvent } from './translator.ts'

/** So many calls in so long a time, with at most so many different ones among them: some go to and fro between two. */
const CIRCLE = { calls: 12, ms: 10 * 60_000, different: 2 }
/** A call that takes longer waits for something itself, such as a build. */
const WAITING_MS = 3000

/** Gets every event of a turn; true once its calls go round in circles. */
export function createCircleWatch(): (event: TranslatedEvent) => boolean {
  const running = new Map<string, { args: unknown; since: number }>()
  let round = { calls: 0, since: 0, different: new Set<string>() }
  return (event) => {
    if (event.type === 'tool_execution_start') {
      running.set(event.toolCallId, { args: event.args, since: Date.now() })
    }
    if (event.type !== 'tool_execution_end') return false
    const { toolCallId, toolName, result } = event
    const { args, since = 0 } = running.get(toolCallId) ?? {}
    running.delete(toolCallId)
    // A result may hold pictures.
    const call = createHash('sha1')
      .update(JSON.stringify([toolName, args, result]))
      .digest('hex')
    round.different.add(call)
    if (Date.now() - since > WAITING_MS || round.different.size > CIRCLE.different || round.calls === 0) {
      round = { calls: 0, since: Date.now(), different: new Set([call]) }
    }
    round.calls += 1
    return round.calls >= CIRCLE.calls && Date.now() - round.since >= CIRCLE.ms
  }
}
