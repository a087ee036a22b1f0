/**
 * Takes the system's frame off a window whose page draws its own. The browser states on every new window that it wants
 * a frame, shortly before it shows it; that statement is replaced at once, so no frame ever appears.
 */
import { connectX11 } from './display.ts'

/** Watches for the window of that address and, until the returned function is called, over it. */
export async function dropFrame(address: string): Promise<() => void> {
  const { default: x11 } = await import('x11')
  const { client, root, atom, property, close } = await connectX11()
  const name = windowClass(address)
  const hints = await atom('_MOTIF_WM_HINTS')
  const noFrame = Buffer.from(Uint32Array.of(2, 0, 0, 0, 0).buffer)
  let found: number | undefined

  const watch = (window: number, eventMask: number) => client.ChangeWindowAttributes(window, { eventMask })

  async function replaceHints(window: number) {
    if (found === undefined) {
      if ((await property(window, 'WM_CLASS')).toString().split('\0')[0] !== name) return watch(window, 0)
      found = window
      watch(root, 0)
    }
    if (window !== found || noFrame.equals(await property(window, '_MOTIF_WM_HINTS'))) return
    client.ChangeProperty(0, window, hints, hints, 32, noFrame)
  }

  client.on('event', (event) => {
    if (event.name === 'CreateNotify' && found === undefined) watch(event.wid, x11.eventMask.PropertyChange)
    // A window that is gone by now needs no frame either.
    if (event.name === 'PropertyNotify' && event.atom === hints) replaceHints(event.wid).catch(() => {})
  })
  watch(root, x11.eventMask.SubstructureNotify)
  return close
}

/** The class that the browser gives the window of an address. */
function windowClass(address: string): string {
  const { host, pathname } = new URL(address)
  return `${host}_${pathname.replaceAll('/', '_')}`
}
