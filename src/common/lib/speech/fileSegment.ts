/** Text as a piece of a file name: words of ASCII letters and digits, joined by "_". Empty when nothing is left. */
export function toFileSegment(text: string, longest: number): string {
  return text
    .trim()
    .replace(/[^\w\s-]+/g, '')
    .replace(/[\s-]+/g, '_')
    .replace(/_+/g, '_')
    .replace(/^_|_$/g, '')
    .slice(0, longest)
}
