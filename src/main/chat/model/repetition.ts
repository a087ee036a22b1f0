/**
 * Small models, and large ones on a bad day, end up in a circle: the same lines come again and again until the limit, which
 * takes minutes in which everybody else waits. Such a text can be packed into next to nothing, also when a word differs now and
 * then; what people ask for, long lists and tables included, can't.
 */
import { deflateRawSync } from 'node:zlib'

/** How small the newest letters get. */
interface Circle {
  letters: number
  packed: number
}

/** Where whole paragraphs come again, only a longer stretch shows it. */
export const IN_WORDS: Circle[] = [
  { letters: 4000, packed: 0.03 },
  { letters: 16_000, packed: 0.045 },
]
/** What a model hands to a tool: a file may well have a thousand equal lines. */
export const IN_INPUTS: Circle[] = [{ letters: 20_000, packed: 0.01 }]
const LOOK_EVERY = 500

/** Gets an answer piece by piece; true once it goes round in circles. */
export function createRepetitionWatch(circles: Circle[]): (piece: string) => boolean {
  const longest = Math.max(...circles.map(({ letters }) => letters))
  let newest = ''
  let unseen = 0
  return (piece) => {
    newest += piece
    unseen += piece.length
    if (unseen < LOOK_EVERY) return false
    unseen = 0
    newest = newest.slice(-longest)
    return circles.some(({ letters, packed }) => {
      const stretch = Buffer.from(newest.slice(-letters))
      return newest.length >= letters && deflateRawSync(stretch).length < stretch.length * packed
    })
  }
}
