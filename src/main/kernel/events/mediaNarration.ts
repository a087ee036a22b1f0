/**
 * Live progress of the media specialist. Its narration arrives token by token; pieces of one kind leave together, at
 * most 32 ms after the first, and always before whatever else the run reports. No snapshot holds any of it.
 */
import type { MediaAgentEvent } from '../../../common/types/kernel.ts'
import type { EventStream } from './stream.ts'

type Narration = Extract<MediaAgentEvent, { type: 'narration-delta' }>

const MEDIA_NARRATION_FLUSH_MS = 32

export function createMediaNarration({ emitKernelEvent }: EventStream) {
  const heldNarration = new Map<string, { narration: Narration; timer: NodeJS.Timeout }>()

  function emitMediaAgentEvent(runKey: string, event: MediaAgentEvent) {
    if (event.type !== 'narration-delta') {
      flush(runKey)
      send(runKey, event)
      return
    }
    const held = heldNarration.get(runKey)
    if (held?.narration.kind === event.kind) {
      held.narration = { ...held.narration, text: held.narration.text + event.text }
    } else {
      flush(runKey)
      heldNarration.set(runKey, {
        narration: event,
        timer: setTimeout(() => flush(runKey), MEDIA_NARRATION_FLUSH_MS),
      })
    }
  }

  function flush(runKey: string) {
    const held = heldNarration.get(runKey)
    if (!held) return
    clearTimeout(held.timer)
    heldNarration.delete(runKey)
    send(runKey, held.narration)
  }

  function send(runKey: string, event: MediaAgentEvent) {
    emitKernelEvent({ type: 'media-agent-event', runKey, event }, { kind: 'run', runId: runKey })
  }

  return {
    emitMediaAgentEvent,
    /** Sends what is still held when the run settles. */
    endMediaAgentRun: flush,
  }
}
