import { isRecord } from './isRecord.ts'

/**
 * How deep JSON may be nested. Whoever copies, stores or sends a value goes down as far as it does, and a model that has lost
 * itself opens one bracket after the other.
 */
export const DEEPEST = 500

export function isTooDeep(value: unknown, depth = 0): boolean {
  if (Array.isArray(value)) {
    if (depth === DEEPEST) return true
    for (const entry of value) if (typeof entry === 'object' && isTooDeep(entry, depth + 1)) return true
  } else if (isRecord(value)) {
    if (depth === DEEPEST) return true
    for (const key in value) {
      const entry = value[key]
      if (typeof entry === 'object' && isTooDeep(entry, depth + 1)) return true
    }
  }
  return false
}

/** For JSON that is written piece by piece: takes the next piece, and gives how many brackets are open after it. */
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
