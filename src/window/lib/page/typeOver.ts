/**
 * Text that comes into a field as typing does, so that Ctrl+Z takes it back. Only a field with the focus can be typed into;
 * false says that it wasn't.
 */
export function typeOver(field: Element | null, text: string): boolean {
  if (!isTypedInto(field)) return false
  field.select()
  return typeIn(field, text)
}

/** At the caret, in the place of what is marked. */
export function typeIn(field: Element | null, text: string): boolean {
  // The one way into the browser's list of changes.
  return isTypedInto(field) && document.execCommand('insertText', false, text)
}

function isTypedInto(field: Element | null): field is HTMLTextAreaElement {
  return field instanceof HTMLTextAreaElement && field === document.activeElement
}
