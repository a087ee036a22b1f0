/**
 * Carries the page's messages out, in their order. Nothing else in the page moves while text crosses, 20 ms for a million
 * characters, so a long text leaves in pieces with room for others in between; when the page ends, all at once.
 */
import { MESSAGE_SEPARATOR, pieceEnd } from './messages.ts'

export interface Outbox {
  send(batch: string): void
  /** The page may end with the code that runs now: what waits leaves, and so does all that is sent by that code. */
  hurry(): void
}

const PIECE_LENGTH = 256 * 1024

export function createOutbox(carry: (piece: string) => void, letOthersIn: (then: () => void) => void): Outbox {
  let rest = ''
  let isHurried = false

  function carryOn() {
    const end = isHurried ? rest.length : pieceEnd(rest, PIECE_LENGTH)
    const piece = rest.slice(0, end)
    rest = rest.slice(end)
    if (rest === '') return carry(piece)
    carry(piece + MESSAGE_SEPARATOR)
    letOthersIn(carryOnIfAny)
  }

  function carryOnIfAny() {
    if (rest !== '') carryOn()
  }

  return {
    send(batch) {
      const isWaiting = rest !== ''
      rest += isWaiting ? MESSAGE_SEPARATOR + batch : batch
      if (!isWaiting || isHurried) carryOn()
    },
    hurry() {
      isHurried = true
      carryOnIfAny()
      // The user may stay.
      letOthersIn(() => void (isHurried = false))
    },
  }
}
