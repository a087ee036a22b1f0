/** Some editors put a mark before the text of a file, and JSON doesn't allow for it. */
export function withoutByteOrderMark(text: string): string {
  return text.startsWith('\uFEFF') ? text.slice(1) : text
}
