/**
 * The window's place on the screen. A window without a system frame has its title bar in the document, so the page
 * reports what the user does there: the shell moves and sizes the window.
 */
import { isSameDisplay, type DisplayArea, type FrameEdges, type FromPage } from './messages.ts'

type Tell = (message: FromPage) => void

/** The document marks its title bar with this attribute. */
const TITLE_BAR = '[data-window-drag]'
const CONTROLS = 'a, button, input, select, textarea, [role=button], [role=tab], [contenteditable]'
const EDGE_WIDTH = 5

export function watchWorkArea(tell: Tell): void {
  let known: DisplayArea | undefined
  const report = () => {
    const area = { left: screen.availLeft, top: screen.availTop, width: screen.availWidth, height: screen.availHeight }
    if (!known || !isSameDisplay(area, known)) tell(['workArea', area])
    known = area
  }
  screen.addEventListener('change', report)
  // Moving to another display also changes it.
  addEventListener('resize', report)
  report()
}

/** Lets the document leave its own window buttons out. Its root isn't there yet, but will be before its modules run. */
export function tellSystemFrame(): void {
  const mark = () => {
    document.documentElement.dataset.systemFrame = ''
  }
  document.addEventListener('readystatechange', mark, { once: true })
}

export function drawFrame(tell: Tell): void {
  let held: { edges: FrameEdges; x: number; y: number } | undefined

  addEventListener(
    'pointerdown',
    (event) => {
      const edges = edgesAt(event)
      if (event.button !== 0 || fillsScreen() || !(isAtEdge(edges) || isTitleBar(event))) return
      held = { edges, x: event.screenX, y: event.screenY }
      if (isAtEdge(edges)) event.preventDefault()
    },
    { capture: true },
  )
  addEventListener('pointermove', (event) => {
    if (!held) return showCursor(edgesAt(event))
    // Not before it moves: a click belongs to what it hits.
    document.documentElement.setPointerCapture(event.pointerId)
    const [byX, byY] = [event.screenX - held.x, event.screenY - held.y]
    if (byX !== 0 || byY !== 0) tell(['frame', { kind: 'drag', edges: held.edges, byX, byY }])
  })
  const drop = () => {
    if (held) tell(['frame', { kind: 'drop' }])
    held = undefined
  }
  addEventListener('pointerup', drop)
  addEventListener('pointercancel', drop)
  addEventListener('dblclick', (event) => {
    if (isTitleBar(event)) tell(['frame', { kind: 'toggleMaximize' }])
  })
}

function isTitleBar({ target }: Event): boolean {
  return target instanceof Element && target.closest(TITLE_BAR) !== null && target.closest(CONTROLS) === null
}

/** Such a window has no edges to pull and no place to go. */
function fillsScreen(): boolean {
  return outerWidth >= screen.availWidth && outerHeight >= screen.availHeight
}

function edgesAt({ clientX, clientY }: MouseEvent): FrameEdges {
  const free = !fillsScreen()
  return {
    left: free && clientX < EDGE_WIDTH,
    top: free && clientY < EDGE_WIDTH,
    right: free && clientX >= innerWidth - EDGE_WIDTH,
    bottom: free && clientY >= innerHeight - EDGE_WIDTH,
  }
}

function isAtEdge({ left, top, right, bottom }: FrameEdges): boolean {
  return left || top || right || bottom
}

function showCursor({ left, top, right, bottom }: FrameEdges) {
  const vertical = top ? 'n' : bottom ? 's' : ''
  const horizontal = left ? 'w' : right ? 'e' : ''
  const cursor = vertical + horizontal && `${vertical}${horizontal}-resize`
  const { style } = document.documentElement
  if (style.cursor !== cursor) style.cursor = cursor
}
