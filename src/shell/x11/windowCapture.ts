/** The windows of the desktop and what they show, also where others cover them. */
import { isUtf8 } from 'node:buffer'
import { setTimeout as delay } from 'node:timers/promises'
import type { XComposite } from 'x11'
import type { DesktopWindow, DesktopWindows, Size } from '../desktop.ts'
import { fitPixels } from '../pixels.ts'
import { encodePng } from '../png.ts'
import { ask, connected, type X11Display } from './display.ts'

const VIEWABLE = 2
const Z_PIXMAP = 2
const ALL_PLANES = 0xffffffff
/** How long a program gets to draw the parts that were covered. */
const REPAINT_MS = 150

export function createX11Windows(): DesktopWindows {
  return {
    list: () => connected(listWindows),
    picture: (id, fit) => connected((display) => takePicture(display, Number(id), fit)),
    screenSize: () =>
      connected(async ({ client, root }) => {
        const { width, height } = await ask<Size>((done) => client.GetGeometry(root, done))
        return { width, height }
      }),
  }
}

async function listWindows(display: X11Display): Promise<DesktopWindow[]> {
  const managed = await display.property(display.root, '_NET_CLIENT_LIST')
  const ids =
    managed.length > 0
      ? Array.from({ length: managed.length / 4 }, (_, index) => managed.readUInt32LE(index * 4))
      : await listUnmanaged(display)
  return Promise.all(
    ids.map(async (id) => ({
      id: String(id),
      title: await readTitle(display, id),
      program: await readProgram(display, id),
    })),
  )
}

/** Without a window manager every window lies directly on the screen, among others that only programs know of. */
async function listUnmanaged(display: X11Display): Promise<number[]> {
  const { children } = await ask<{ children: number[] }>((done) => display.client.QueryTree(display.root, done))
  const shown = await Promise.all(children.map((id) => isShown(display, id)))
  return children.filter((_id, index) => shown[index])
}

/** False also for one that isn't there any more. */
async function isShown({ client }: X11Display, window: number): Promise<boolean> {
  const attributes = await ask<{ mapState: number }>((done) => client.GetWindowAttributes(window, done)).catch(
    () => undefined,
  )
  return attributes?.mapState === VIEWABLE
}

/** Two names, each ended by a zero: of this start of the program, and of its kind. */
async function readProgram({ property }: X11Display, window: number): Promise<string> {
  const names = await property(window, 'WM_CLASS').catch(() => Buffer.alloc(0))
  return names.toString('latin1').split('\0')[1] ?? ''
}

/** Older programs only have the second name, and write it in either encoding. Empty for a window that is gone. */
async function readTitle({ property }: X11Display, window: number): Promise<string> {
  const read = (name: string) => property(window, name).catch(() => Buffer.alloc(0))
  const title = await read('_NET_WM_NAME')
  const bytes = title.length > 0 ? title : await read('WM_NAME')
  return bytes.toString(isUtf8(bytes) ? 'utf8' : 'latin1')
}

async function takePicture(display: X11Display, window: number, fit: Size): Promise<Uint8Array | null> {
  if (!(await isShown(display, window))) return null
  try {
    return await drawWindow(display, window, fit)
  } catch (error) {
    // It may be closed or minimised at any moment.
    if (await isShown(display, window)) throw error
    return null
  }
}

async function drawWindow({ client }: X11Display, window: number, fit: Size): Promise<Uint8Array> {
  const composite = await ask<XComposite>((done) => client.require('composite', done))
  // From here until the connection closes, the server keeps the whole window, not only what can be seen of it.
  composite.RedirectWindow(window, composite.Redirect.Automatic)
  await ask<unknown>((done) => client.sync(done))
  await delay(REPAINT_MS)
  const pixmap = client.AllocID()
  composite.NameWindowPixmap(window, pixmap)
  const { width, height } = await ask<Size>((done) => client.GetGeometry(pixmap, done))
  const { data } = await ask<{ data: Buffer }>((done) =>
    client.GetImage(Z_PIXMAP, pixmap, 0, 0, width, height, ALL_PLANES, done),
  )
  if (data.length !== width * height * 4)
    throw new Error('Windows can only be captured on a display with 24 bits of colour.')
  return encodePng(fitPixels({ width, height, data }, fit))
}
