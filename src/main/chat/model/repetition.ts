/**
 * Small models, and large ones on a bad day, end up in a circle: the same lines come again and again until the limit, which
 * takes minutes in which everybody else waits. Such a text can be packed into next to nothing, also when a word differs now and
 * then; what people ask for, long lists and tables included, can't.
 */
import { deflateRawSync } from 'node:zlib'

/** How small the newest letters get. Where whole paragraphs come again, only a longer stretch shows it. */
const CIRCLES = [
  { letters: 4000, packed: 0.03 },
  { letters: 16_000, packed: 0.045 },
]
const LONGEST = 16_000
const LOOK_EVERY = 500

/** Gets an answer piece by piece; true once it goes round in circles. */
export function createRepetitionWatch(): (piece: string) => boolean {
  let newest = ''
  let unseen = 0
  return (piece) => {
    newest += piece
    unseen += piece.length
    if (unseen < LOOK_EVERY) return false
    unseen = 0
    newest = newest.slice(-LONGEST)
    return CIRCLES.some(({ letters, packed }) => {
      const stretch = Buffer.from(newest.slice(-letters))
      return newest.length >= letters && deflateRawSync(stretch).length < stretch.length * packed
    })
  }
}
