/**
 * Answers that came through a channel while their session was busy. Whoever routes them owns them; here they are shown, and it
 * is told how the session's turn has ended.
 */
import { shallowRef } from 'vue'
import type { HeldAnswer } from '../../../parts/laterStores.ts'

/** `discarded`: by hand; `stopped`: who sits here has taken over. */
export type SessionTurnEnd = 'completed' | 'failed' | 'stopped' | 'deleted' | 'discarded'
type Listener = (sessionId: string, end: SessionTurnEnd) => void

export function setUpHeldAnswers() {
  const heldAnswers = shallowRef<Readonly<Record<string, HeldAnswer | undefined>>>({})
  const listeners = new Set<Listener>()
  /** Their deletion says itself how it went. */
  const deleting = new Set<string>()

  function tell(id: string, end: SessionTurnEnd): void {
    for (const listener of [...listeners]) listener(id, end)
  }

  function setHeldAnswer(id: string, answer: HeldAnswer | undefined): void {
    const { [id]: _, ...others } = heldAnswers.value
    heldAnswers.value = answer ? { ...others, [id]: answer } : others
  }

  return {
    deleting,
    tell,
    tellUnlessDeleting: (id: string, end: SessionTurnEnd) => void (deleting.has(id) || tell(id, end)),
    members: {
      heldAnswers,
      setHeldAnswer,
      discardHeldAnswer(id: string): void {
        if (!heldAnswers.value[id]) return
        setHeldAnswer(id, undefined)
        tell(id, 'discarded')
      },
      /** A run ended on a step that was refused, so no turn will end to let the answer go. */
      releaseHeldAnswer: (id: string) => void (deleting.has(id) || tell(id, 'failed')),
      onHeldAnswerSettled(listener: Listener): () => void {
        listeners.add(listener)
        return () => void listeners.delete(listener)
      },
    },
  }
}
