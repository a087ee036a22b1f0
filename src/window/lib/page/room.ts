/** Whether a side panel leaves no room for anything else. The widths that decide stand among the tokens. */
export function isRoomNarrow(): boolean {
  return token('--room') === 'narrow'
}

/** With both open there would be no room for the work between them. */
export function hasRoomForOnePanel(): boolean {
  return token('--panels-open') === 'one'
}

function token(name: string): string {
  return getComputedStyle(document.documentElement).getPropertyValue(name).trim()
}
