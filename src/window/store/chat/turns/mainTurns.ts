import type { ZmbxMetadata } from '../../../../common/types/message.ts'

interface MainTurn {
  turnId: string
  ended: PromiseWithResolvers<ZmbxMetadata | undefined>
  /** The figures of its answer, as last told. */
  figures?: ZmbxMetadata
}

/**
 * The turns that the main process still works on. After a stop or a failure it goes on for a moment, to store what there is,
 * and refuses another turn of that conversation until then.
 */
export function followMainTurns() {
  const running = new Map<string, MainTurn>()
  /** A short turn may be over before its id is known here. */
  const endedEarly = new Set<string>()

  hostApi.onKernelEvent((event) => {
    if (event.type !== 'chat-turn-done' && event.type !== 'chat-chunk') return
    const { conversationKey, turnId } = event
    const turn = running.get(conversationKey)
    if (event.type === 'chat-chunk') {
      const { chunk } = event
      if (turn?.turnId === turnId && chunk.type === 'message-metadata') turn.figures = chunk.messageMetadata
      return
    }
    if (turn?.turnId !== turnId) return void endedEarly.add(turnId)
    running.delete(conversationKey)
    turn.ended.resolve(turn.figures)
  })

  return {
    began(conversationKey: string, turnId: string): void {
      if (!endedEarly.delete(turnId)) running.set(conversationKey, { turnId, ended: Promise.withResolvers() })
    },
    isRunning: (conversationKey: string) => running.has(conversationKey),
    /** Settles at once when none runs, else with the figures that came last. */
    ended: async (conversationKey: string): Promise<ZmbxMetadata | undefined> =>
      running.get(conversationKey)?.ended.promise,
  }
}
