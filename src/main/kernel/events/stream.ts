/**
 * The stream itself: one numbered sequence of events, seen first by listeners in the main process, then pushed to the
 * window that is current at that moment. Nothing is kept for a window that isn't there: it catches up by the snapshot.
 */
import type { KernelEvent, KernelEventPayload, KernelEventScope } from '../../../common/types/kernel.ts'
import { KERNEL_EVENT_CHANNEL, type PushChannelName, type PushPayload } from '../../../common/types/manifest.ts'
import type { ShellWindow } from '../../../shell/types.ts'
import { appLoggerInstance } from '../../observability/appLogger.ts'

type Tap = (event: KernelEvent) => void

export type EventStream = ReturnType<typeof createEventStream>

export function createEventStream() {
  let currentWindow: ShellWindow | undefined
  let sequence = 0
  const taps = new Set<Tap>()

  return {
    setKernelEventWindow(window: ShellWindow | undefined) {
      currentWindow = window
    },

    /** Whoever must reach the window asks each time, so that nobody keeps sending to one that was replaced. */
    getKernelEventWindow: () => currentWindow,

    /** Sends the window what isn't an event. Nothing happens while there is no window. */
    tellWindow<Name extends PushChannelName>(channel: Name, payload: PushPayload<Name>) {
      if (currentWindow && !currentWindow.destroyed) currentWindow.push(channel, payload)
    },

    /** Listens in the main process; the returned function ends it. */
    onKernelEvent(tap: Tap): () => void {
      taps.add(tap)
      return () => void taps.delete(tap)
    },

    /** The number of the last event. */
    getSequence: () => sequence,

    emitKernelEvent(payload: KernelEventPayload, scope: KernelEventScope) {
      const event: KernelEvent = { ...payload, scope, seq: ++sequence }
      for (const tap of [...taps]) {
        try {
          tap(event)
        } catch (error) {
          appLoggerInstance.warn(`kernel event tap failed: ${error}`, 'kernel')
        }
      }
      if (!currentWindow || currentWindow.destroyed) return
      try {
        currentWindow.push(KERNEL_EVENT_CHANNEL, event)
      } catch (error) {
        appLoggerInstance.warn(`kernel event ${event.type} dropped: ${error}`, 'kernel')
      }
    },
  }
}
