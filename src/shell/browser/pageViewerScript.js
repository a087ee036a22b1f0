/**
 * The script of a page viewer's window. It is handed over as text and runs in that window, so it uses nothing from outside;
 * it is no TypeScript because this folder's code knows no document.
 */
export function followUser({ width, height, binding }) {
  const tell = (input) => globalThis[binding](JSON.stringify(input))
  const picture = document.querySelector('img')
  const address = document.querySelector('p')
  globalThis.showPicture = (data) => void (picture.src = `data:image/jpeg;base64,${data}`)
  globalThis.showAddress = (url) => void (address.textContent = url)

  const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }) =>
    Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey)

  /** The picture fits into its place, in the middle of the upper edge. */
  function placeOf({ clientX, clientY }) {
    const shown = picture.getBoundingClientRect()
    const scale = Math.min(shown.width / width, shown.height / height)
    return { x: (clientX - shown.left - (shown.width - width * scale) / 2) / scale, y: (clientY - shown.top) / scale }
  }

  function tellMouse(type, event, more) {
    const button = type === 'mouseMoved' && event.buttons === 0 ? 'none' : ['left', 'middle', 'right'][event.button]
    const { buttons } = event
    tell({ kind: 'mouse', event: { type, ...placeOf(event), button, buttons, modifiers: modifiersOf(event), ...more } })
  }
  picture.addEventListener('mousemove', (event) => tellMouse('mouseMoved', event))
  picture.addEventListener('mousedown', (event) => tellMouse('mousePressed', event, { clickCount: event.detail }))
  picture.addEventListener('mouseup', (event) => tellMouse('mouseReleased', event, { clickCount: event.detail }))
  picture.addEventListener('wheel', (event) => {
    tellMouse('mouseWheel', event, { button: 'none', deltaX: event.deltaX, deltaY: event.deltaY })
  })
  picture.addEventListener('contextmenu', (event) => event.preventDefault())

  function tellKey(type, event) {
    const isShortcut = event.ctrlKey || event.metaKey
    // What the user pastes, or writes with an input method, comes by itself.
    if (event.isComposing || (isShortcut && event.key.toLowerCase() === 'v')) return
    event.preventDefault()
    const { key, code, keyCode, repeat } = event
    const typed = key === 'Enter' ? '\r' : key.length === 1 && !isShortcut ? key : undefined
    const which = { key, code, windowsVirtualKeyCode: keyCode, autoRepeat: repeat }
    const text = type === 'keyDown' ? typed : undefined
    tell({ kind: 'key', event: { type, ...which, text, modifiers: modifiersOf(event) } })
  }
  document.addEventListener('keydown', (event) => tellKey('keyDown', event))
  document.addEventListener('keyup', (event) => tellKey('keyUp', event))
  document.addEventListener('compositionend', ({ data }) => tell({ kind: 'text', text: data }))
  document.addEventListener('paste', ({ clipboardData }) => {
    tell({ kind: 'text', text: clipboardData.getData('text/plain') })
  })
}
