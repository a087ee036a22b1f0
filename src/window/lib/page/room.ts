/** Whether a side panel leaves no room for anything else. The width that decides stands among the tokens. */
export function isRoomNarrow(): boolean {
  return getComputedStyle(document.documentElement).getPropertyValue('--room').trim() === 'narrow'
}
