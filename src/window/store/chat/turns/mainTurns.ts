/**
 * The turns that the main process still works on. After a stop or a failure it goes on for a moment, to store what there is,
 * and refuses another turn of that conversation until then.
 */
export function followMainTurns() {
  const running = new Map<string, { turnId: string; ended: PromiseWithResolvers<void> }>()
  /** A short turn may be over before its id is known here. */
  const endedEarly = new Set<string>()

  hostApi.onKernelEvent((event) => {
    if (event.type !== 'chat-turn-done') return
    const { conversationKey, turnId } = event
    const turn = running.get(conversationKey)
    if (turn?.turnId !== turnId) return void endedEarly.add(turnId)
    running.delete(conversationKey)
    turn.ended.resolve()
  })

  return {
    began(conversationKey: string, turnId: string): void {
      if (!endedEarly.delete(turnId)) running.set(conversationKey, { turnId, ended: Promise.withResolvers<void>() })
    },
    isRunning: (conversationKey: string) => running.has(conversationKey),
    /** Settles at once when none runs. */
    ended: async (conversationKey: string): Promise<void> => running.get(conversationKey)?.ended.promise,
  }
}
