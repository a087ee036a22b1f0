/**
 * Puts a text in the place of what stands in a field as typing does, so that Ctrl+Z brings that back. Only a field with the
 * focus can be typed into; false says that it wasn't.
 */
export function typeOver(field: Element | null, text: string): boolean {
  if (!(field instanceof HTMLTextAreaElement) || field !== document.activeElement) return false
  field.select()
  // The one way into the browser's list of changes.
  return document.execCommand('insertText', false, text)
}
