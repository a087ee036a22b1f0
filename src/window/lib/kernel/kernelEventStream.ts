/**
 * The window's half of the handshake with the main process: listen first, then take a snapshot, then apply exactly the
 * events that the snapshot doesn't hold yet. Every store that mirrors the main process connects for itself.
 */
import type { KernelEvent, KernelSnapshot } from '../../../common/types/kernel.ts'

export interface KernelEventStream {
  /** Rejects when the snapshot can't be had; the events still flow, all of them. Whoever ignores it lets that be reported. */
  ready: Promise<KernelSnapshot>
  dispose(): void
}

const EMPTY_SNAPSHOT: KernelSnapshot = {
  scope: { kind: 'global' },
  sequence: 0,
  state: {
    services: [],
    agentTurns: [],
    activeArtifactRun: null,
    chatTurns: [],
    activities: [],
    inferenceProfile: null,
  },
}

export function connectKernelEventStream(
  onEvent: (event: KernelEvent) => void,
  onSnapshot?: (snapshot: KernelSnapshot) => void,
): KernelEventStream {
  const host = globalThis.hostApi
  if (!host?.onKernelEvent || !host.getKernelSnapshot) return { ready: Promise.resolve(EMPTY_SNAPSHOT), dispose() {} }

  let waiting: KernelEvent[] | null = []
  let watermark = 0
  let disposed = false

  const apply = (event: KernelEvent) => {
    if (!disposed && event.seq > watermark) guard('event', () => onEvent(event))
  }
  const stopListening = host.onKernelEvent((event) => {
    if (waiting) waiting.push(event)
    else apply(event)
  })
  const goLive = () => {
    // An event that arrives while these are applied must come after them.
    for (const event of waiting ?? []) apply(event)
    waiting = null
  }

  const ready = host.getKernelSnapshot().then(
    (snapshot) => {
      watermark = snapshot.sequence
      if (!disposed && onSnapshot) guard('snapshot', () => onSnapshot(snapshot))
      goLive()
      return snapshot
    },
    (failure: unknown) => {
      goLive()
      throw failure
    },
  )
  return {
    ready,
    dispose() {
      disposed = true
      waiting = []
      stopListening()
    },
  }
}

/** One event that a store can't digest must not cost it the later ones. */
function guard(what: string, work: () => void): void {
  try {
    work()
  } catch (error) {
    console.error(`A kernel ${what} could not be applied:`, error)
  }
}
