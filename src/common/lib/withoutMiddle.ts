/** Less than this isn't worth a note. */
const LEAST = 200

/** Says in its place what is missing: a model must not take a file for shorter than it is. */
export function withoutMiddle(text: string, keptLetters: number): string {
  const half = Math.max(0, Math.floor(keptLetters / 2))
  const missing = text.length - 2 * half
  if (missing < LEAST) return text
  const note = `[… ${missing} characters were left out here, only because this conversation is too long for the model …]`
  return `${text.slice(0, half)}\n\n${note}\n\n${text.slice(text.length - half)}`.toWellFormed()
}
