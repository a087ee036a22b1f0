/**
 * The values that the killed writer saves. Each is a number, written over and over to a length that differs from number
 * to number: a part of a file, or a mixture of two, can't pass for a whole one.
 */
export function toText(value: number): string {
  return `${value} `.repeat(1 + ((value * 7919) % 4000))
}

/** The number behind a text; fails when the text isn't whole. */
export function fromText(text: unknown): number {
  const value = Number.parseInt(String(text), 10)
  if (text !== toText(value)) throw new Error(`half written: ${String(text).slice(0, 40)}…`)
  return value
}
