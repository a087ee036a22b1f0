/**
 * The browser that draws this window has tools of its own behind keys and menus, and each would lead around the locks of
 * a Shared Use station. The page sees a key before the browser does, so only what serves whoever writes gets through.
 * Even the search bar is a way out: while it has the focus, the page sees no key at all.
 */
const WRITING_LETTERS = 'acvxyz'
const WRITING_LETTERS_WITH_SHIFT = 'vz'
const ZOOM_KEYS = ['+', '=', '-', '_']

export function lockBrowserTools(): void {
  addEventListener(
    'keydown',
    (event) => {
      if (isForBrowser(event)) event.preventDefault()
    },
    { capture: true },
  )
  addEventListener('contextmenu', (event) => event.preventDefault(), { capture: true })
  // The browser keeps its zoom for the next visitor, and for the owner. Chats have a text size of their own.
  addEventListener('wheel', (event) => event.ctrlKey && event.preventDefault(), { capture: true, passive: false })
}

/**
 * Some desktops paste with the middle button what was marked last, and keep it when the page is gone: the next visitor would
 * get the last one's text.
 */
export function refuseMarkedText(): void {
  addEventListener('mouseup', (event) => event.button === 1 && event.preventDefault(), { capture: true })
}

function isForBrowser({ key, code, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
  if (/^F\d/.test(key)) return true
  // The task manager, which can end the page.
  if (key === 'Escape') return shiftKey
  // With Alt it is how many keyboards write "@" or "ś".
  if (!metaKey && (!ctrlKey || altKey)) return false
  if (ZOOM_KEYS.includes(key)) return true
  // An ordinary window of the browser, with its settings. It is closed again, but shortcuts typed fast enough reach it.
  if (key === 'Delete') return shiftKey
  const letter = /^[a-z]$/i.test(key) ? key : /^Key(.)$/.exec(code)?.[1]
  if (letter === undefined) return false
  return !(shiftKey ? WRITING_LETTERS_WITH_SHIFT : WRITING_LETTERS).includes(letter.toLowerCase())
}
