/**
 * The browser that draws this window has tools of its own behind keys and menus, and each would lead around the locks of
 * a Shared Use station. The page sees such a key before the browser does.
 */
const DEVELOPER_KEYS = new Set(['KeyI', 'KeyJ', 'KeyC', 'KeyK'])
/** Printing and saving the page both end in a dialog that shows the owner's files. */
const FILE_KEYS = new Set(['KeyP', 'KeyS'])

export function lockBrowserTools(): void {
  addEventListener('keydown', (event) => { if (opensTool(event)) event.preventDefault() }, { capture: true })
  addEventListener('contextmenu', (event) => event.preventDefault(), { capture: true })
}

function opensTool({ code, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
  if (code === 'F12') return true
  // The task manager, which can end the page.
  if (code === 'Escape') return shiftKey
  if (FILE_KEYS.has(code)) return ctrlKey || metaKey
  return DEVELOPER_KEYS.has(code) && ((ctrlKey && shiftKey) || (metaKey && altKey))
}
