/**
 * Small models, and large ones on a bad day, make the same call again and again, whatever it answers. Nothing would end that
 * but a full context, and everybody else waits meanwhile.
 */
import { createHash } from 'node:crypto'
import type { TranslatedEvent } from './translator.ts'

/** So many calls, with at most so many different ones among them: some go to and fro between two. */
const CIRCLE = { calls: 12, different: 2 }

/** Gets every event of a turn; true once its calls go round in circles. */
export function createCircleWatch(): (event: TranslatedEvent) => boolean {
  const inputs = new Map<string, unknown>()
  let newest: string[] = []
  return (event) => {
    if (event.type === 'tool_execution_start') inputs.set(event.toolCallId, event.args)
    if (event.type !== 'tool_execution_end') return false
    const { toolCallId, toolName, result } = event
    // A result may hold pictures.
    const call = createHash('sha1').update(JSON.stringify([toolName, inputs.get(toolCallId), result]))
    newest = [...newest, call.digest('hex')].slice(-CIRCLE.calls)
    inputs.delete(toolCallId)
    return newest.length === CIRCLE.calls && new Set(newest).size <= CIRCLE.different
  }
}
