/** Where a window stands and how large it is, whether the application moves it or the user, on the page's own frame. */
import type { DevToolsSession } from '../browser/devTools.ts'
import type { FrameAction, FrameEdges } from '../page/messages.ts'
import type { Rectangle, ShellWindow } from '../types.ts'

type BoundsMember =
  | 'getBounds'
  | 'setBounds'
  | 'minimize'
  | 'restore'
  | 'maximize'
  | 'setFullScreen'
  | 'isFullScreen'
  | 'isMinimized'

export interface Bounds extends Pick<ShellWindow, BoundsMember> {
  /** Does what the user did on the frame that the page draws. */
  follow(action: FrameAction): Promise<void>
}

type State = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

const SMALLEST = { width: 480, height: 320 }

export function controlBounds(browser: DevToolsSession, targetId: string): Bounds {
  /** The frame that the user holds: where the window stood then, and where it is to go next. */
  let held: { from: Promise<Rectangle>; next?: Rectangle; moving: boolean } | undefined

  async function read() {
    const { windowId, bounds } = await browser.send('Browser.getWindowForTarget', { targetId })
    const { left = 0, top = 0, width = 0, height = 0, windowState = 'normal' } = bounds
    return { windowId, state: windowState, rectangle: { x: left, y: top, width, height } }
  }

  async function setState(windowState: State) {
    const { windowId, state } = await read()
    if (state === windowState) return windowId
    // From these two the browser refuses to go anywhere else.
    if (windowState !== 'normal' && (state === 'fullscreen' || state === 'minimized')) await setState('normal')
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
    return windowId
  }

  async function setBounds({ x, y, width, height }: Partial<Rectangle>) {
    // The browser refuses to size a window that isn't in its normal state.
    const windowId = await setState('normal')
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { left: x, top: y, width, height } })
  }

  async function drag({ edges, byX, byY }: Extract<FrameAction, { kind: 'drag' }>) {
    const hold = (held ??= { from: getBounds(), moving: false })
    const from = await hold.from
    hold.next = dragged(from, edges, byX, byY)
    if (hold.moving) return
    hold.moving = true
    // The pointer reports faster than windows move: each step goes to where it is by then.
    while (hold.next) {
      const next = hold.next
      hold.next = undefined
      await setBounds(next)
    }
    hold.moving = false
  }

  async function getBounds() {
    return (await read()).rectangle
  }

  return {
    getBounds,
    setBounds,
    minimize: async () => void (await setState('minimized')),
    maximize: async () => void (await setState('maximized')),
    restore: async () => void (await setState('normal')),
    setFullScreen: async (on) => void (await setState(on ? 'fullscreen' : 'normal')),
    isFullScreen: async () => (await read()).state === 'fullscreen',
    isMinimized: async () => (await read()).state === 'minimized',
    async follow(action) {
      if (action.kind === 'drag') return drag(action)
      held = undefined
      if (action.kind === 'drop') return
      const { state } = await read()
      // Behind a kiosk lies its owner's desktop. Whoever may leave full screen has a button for that.
      if (state !== 'fullscreen') await setState(state === 'normal' ? 'maximized' : 'normal')
    },
  }
}

/**
 * Without edges the whole window moves. On a finely drawn display the pointer also stands between two pixels; windows
 * can't.
 */
export function dragged(
  { x, y, width, height }: Rectangle,
  { left, top, right, bottom }: FrameEdges,
  pointerX: number,
  pointerY: number,
): Rectangle {
  const [byX, byY] = [Math.round(pointerX), Math.round(pointerY)]
  if (!left && !top && !right && !bottom) return { x: x + byX, y: y + byY, width, height }
  const newWidth = Math.max(SMALLEST.width, width + (right ? byX : left ? -byX : 0))
  const newHeight = Math.max(SMALLEST.height, height + (bottom ? byY : top ? -byY : 0))
  return {
    x: left ? x + width - newWidth : x,
    y: top ? y + height - newHeight : y,
    width: newWidth,
    height: newHeight,
  }
}
