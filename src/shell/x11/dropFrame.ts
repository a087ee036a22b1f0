/**
 * Takes the system's frame off a window whose page draws its own. The browser states on every new window that it wants
 * a frame, shortly before it shows it; that statement is replaced at once, so no frame ever appears.
 */
import { ask, connectX11 } from './display.ts'

/** Watches for the window of that address and, until the returned function is called, over it. */
export async function dropFrame(address: string): Promise<() => void> {
  const { default: x11 } = await import('x11')
  const { client, root, atom, property, close } = await connectX11()
  const name = windowClass(address)
  const hints = await atom('_MOTIF_WM_HINTS')
  const managed = await atom('_NET_CLIENT_LIST')
  const noFrame = Buffer.from(Uint32Array.of(2, 0, 0, 0, 0).buffer)
  let found: number | undefined

  const watch = (window: number, eventMask: number) => client.ChangeWindowAttributes(window, { eventMask })

  async function replaceHints(window: number) {
    const stated = await property(window, '_MOTIF_WM_HINTS')
    if (stated.length === 0) return
    if (found === undefined) {
      if ((await property(window, 'WM_CLASS')).toString().split('\0')[0] !== name) return watch(window, 0)
      found = window
      watch(root, 0)
    }
    if (window === found && !noFrame.equals(stated)) client.ChangeProperty(0, window, hints, hints, 32, noFrame)
  }

  /** Events tell only what happens from now on, and on a busy machine the browser may have made its statement already. */
  function follow(window: number) {
    if (found !== undefined) return
    watch(window, x11.eventMask.PropertyChange)
    replaceIfThere(window)
  }

  /** A window that is gone by now needs no frame either. */
  function replaceIfThere(window: number) {
    replaceHints(window).catch(() => {})
  }

  /** Where a window manager was faster, the window lies in a frame of its and is no longer a child of the root. */
  async function followManaged() {
    const windows = await property(root, '_NET_CLIENT_LIST')
    for (let at = 0; at < windows.length; at += 4) follow(windows.readUInt32LE(at))
  }

  client.on('event', (event) => {
    if (event.name === 'CreateNotify') follow(event.wid)
    if (event.name !== 'PropertyNotify') return
    // The others are of no interest any more, and some tell something with every key.
    if (found !== undefined && event.wid !== found) return watch(event.wid, 0)
    if (event.atom === hints) replaceIfThere(event.wid)
    if (event.atom === managed) followManaged().catch(() => {})
  })
  watch(root, x11.eventMask.SubstructureNotify | x11.eventMask.PropertyChange)
  const { children } = await ask<{ children: number[] }>((done) => client.QueryTree(root, done))
  children.forEach(follow)
  await followManaged()
  return close
}

/** The class that the browser gives the window of an address. */
function windowClass(address: string): string {
  const { host, pathname } = new URL(address)
  return `${host}_${pathname.replaceAll('/', '_')}`
}
