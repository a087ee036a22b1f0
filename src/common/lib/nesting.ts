/**
 * How deep JSON is nested that is written piece by piece. Whoever reads, copies or sends a value goes down as far as it does,
 * and a model that has lost itself opens one bracket after the other.
 */
export const DEEPEST = 100

/** Takes the next piece, and gives how many brackets are open after it. */
export function createNesting(): (piece: string) => number {
  let depth = 0
  let isText = false
  let isEscaped = false
  return (piece) => {
    for (const letter of piece) {
      if (isEscaped) isEscaped = false
      else if (letter === '\\') isEscaped = isText
      else if (letter === '"') isText = !isText
      else if (!isText && (letter === '[' || letter === '{')) depth += 1
      else if (!isText && (letter === ']' || letter === '}')) depth -= 1
      if (depth > DEEPEST) return depth
    }
    return depth
  }
}
