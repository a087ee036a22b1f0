/** Shows on a channel that an agent is writing. The sign lapses by itself after a few seconds, so it is sent again. */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { CHANNEL_ANSWERING } from '../../../common/lib/channels/answering.ts'
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import type { NotificationChannel } from './channel.ts'

const REPEAT_MS = 4000

export function createTyping(channel: Pick<NotificationChannel, 'typing'>, warn: (message: string) => void) {
  // By session. An entry stays as long as its timer runs.
  const shown = new Map<string, { kind: ChannelKind; timer: NodeJS.Timeout }>()

  function pulse(kind: ChannelKind, state: 'start' | 'stop') {
    channel.typing(kind, state).catch((error) => warn(`typing not sent: ${extractMessage(error)}`))
  }

  function stop(sessionId: string) {
    const sign = shown.get(sessionId)
    if (!sign) return
    // The timer ends before the stop is sent, or its next pulse would bring the sign back.
    clearInterval(sign.timer)
    shown.delete(sessionId)
    pulse(sign.kind, 'stop')
  }

  return {
    start(sessionId: string, kind: ChannelKind) {
      // A second start would overwrite the entry, and the first timer could no longer be cleared.
      if (!CHANNEL_ANSWERING[kind].typing || shown.has(sessionId)) return
      pulse(kind, 'start')
      // The interval first fires after four seconds, hence the pulse before it.
      shown.set(sessionId, { kind, timer: setInterval(() => pulse(kind, 'start'), REPEAT_MS) })
    },
    stop,
    stopAll: () => [...shown.keys()].forEach(stop),
  }
}
