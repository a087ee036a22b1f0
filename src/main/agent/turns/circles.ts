/**
 * Small models, and large ones on a bad day, make the same call again and again, whatever it answers. Nothing would end that
 * but a full context, and everybody else waits meanwhile.
 */
import { createHash } from 'node:crypto'
import type { TranslatedEvent } from './translator.ts'

/** So many calls, with at most so many different ones among them: some go to and fro between two. */
const CIRCLE = { calls: 12, different: 2 }
/** Whoever waits for something, such as a build, also asks the same again and again, and sleeps in between. */
const WAITING_MS = 3000

/** Gets every event of a turn; true once its calls go round in circles. */
export function createCircleWatch(): (event: TranslatedEvent) => boolean {
  const running = new Map<string, { args: unknown; since: number }>()
  let newest: string[] = []
  return (event) => {
    if (event.type === 'tool_execution_start') {
      running.set(event.toolCallId, { args: event.args, since: Date.now() })
    }
    if (event.type !== 'tool_execution_end') return false
    const { toolCallId, toolName, result } = event
    const { args, since = 0 } = running.get(toolCallId) ?? {}
    running.delete(toolCallId)
    if (Date.now() - since > WAITING_MS) newest = []
    // A result may hold pictures.
    const call = createHash('sha1').update(JSON.stringify([toolName, args, result]))
    newest = [...newest, call.digest('hex')].slice(-CIRCLE.calls)
    return newest.length === CIRCLE.calls && new Set(newest).size <= CIRCLE.different
  }
}
