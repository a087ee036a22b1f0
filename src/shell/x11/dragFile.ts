/**
 * Drags a file out of the window into another program, by the protocol that X11 desktops have for it (XDND). The
 * pointer belongs to the browser as long as its button is down, so it is followed from here until the button comes up.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { ask, connected, type X11Display } from './display.ts'
import { moveDragImage, readDragImage, showDragImage, type DragImage } from './dragImage.ts'

const ATOMS = [
  'XdndAware',
  'XdndSelection',
  'XdndEnter',
  'XdndPosition',
  'XdndStatus',
  'XdndLeave',
  'XdndDrop',
  'XdndFinished',
  'XdndActionCopy',
  'text/uri-list',
  'TARGETS',
  'ATOM',
] as const
type Atoms = Record<(typeof ATOMS)[number], number>

interface Pointer {
  child: number
  rootX: number
  rootY: number
  keyMask: number
}

const VERSION = 5
const LEFT_BUTTON = 0x100
const FOLLOW_MS = 16
/** What a program may need to copy the file, or to show a dialog about it. */
const FINISH_TIMEOUT_MS = 10_000

/** Settles when the file was dropped or let go. `icon` is the picture of a file that is none. */
export function dragFile(path: string, icon: string): Promise<void> {
  return connected(async (display) => {
    const names = await Promise.all(ATOMS.map(async (name) => [name, await display.atom(name)] as const))
    const atoms = Object.fromEntries(names) as Atoms
    await drag(display, atoms, `${pathToFileURL(path).href}\r\n`, readDragImage(path, icon))
  })
}

async function drag(display: X11Display, atoms: Atoms, uriList: string, reading: Promise<DragImage>): Promise<void> {
  const { client, root } = display
  const source = client.AllocID()
  client.CreateWindow(source, root, 0, 0, 1, 1)
  client.SetSelectionOwner(source, atoms.XdndSelection)
  const finished = Promise.withResolvers<void>()
  let over = 0
  let isAccepted = false
  let image: DragImage | undefined
  let shown = 0
  // The drag neither waits for it nor needs it.
  reading.then(
    (read) => (image = read),
    () => {},
  )

  const tell = (message: keyof Atoms, ...data: number[]) => {
    if (over !== 0) client.SendClientMessage(over, over, atoms[message], 32, [source, ...data], 0)
  }

  client.on('event', (event) => {
    if (event.name === 'ClientMessage') {
      if (event.message_type === atoms.XdndStatus) isAccepted = (event.data[1] & 1) === 1
      if (event.message_type === atoms.XdndFinished) finished.resolve()
    }
    if (event.name !== 'SelectionRequest') return
    const { time, requestor, selection, target, property } = event
    const isList = target === atoms['text/uri-list']
    if (isList) client.ChangeProperty(0, requestor, property, target, 8, Buffer.from(uriList))
    if (target === atoms.TARGETS) {
      const offered = Buffer.from(Uint32Array.of(atoms['text/uri-list']).buffer)
      client.ChangeProperty(0, requestor, property, atoms.ATOM, 32, offered)
    }
    client.SendEvent(requestor, 0, 0, {
      name: 'SelectionNotify',
      time,
      requestor,
      selection,
      target,
      property: isList || target === atoms.TARGETS ? property : 0,
    })
  })

  for (;;) {
    const pointer = await ask<Pointer>((done) => client.QueryPointer(root, done))
    if ((pointer.keyMask & LEFT_BUTTON) === 0) break
    if (image && shown === 0) shown = await showDragImage(display, image)
    if (shown !== 0) moveDragImage(display, shown, pointer.rootX, pointer.rootY)
    const window = await findTaker(display, pointer.child)
    if (window !== over) {
      tell('XdndLeave', 0, 0, 0, 0)
      over = window
      isAccepted = false
      tell('XdndEnter', VERSION << 24, atoms['text/uri-list'], 0, 0)
    }
    tell('XdndPosition', 0, (pointer.rootX << 16) | pointer.rootY, 0, atoms.XdndActionCopy)
    await delay(FOLLOW_MS)
  }
  if (shown !== 0) client.DestroyWindow(shown)
  if (!isAccepted) return tell('XdndLeave', 0, 0, 0, 0)
  tell('XdndDrop', 0, 0, 0, 0)
  await Promise.race([finished.promise, delay(FINISH_TIMEOUT_MS, undefined, { ref: false })])
}

/** The outermost window under the pointer that takes drops. The window manager's frame around it doesn't. */
async function findTaker({ client, property }: X11Display, window: number): Promise<number> {
  while (window !== 0) {
    if ((await property(window, 'XdndAware')).length > 0) return window
    const inside = window
    window = (await ask<Pointer>((done) => client.QueryPointer(inside, done))).child
  }
  return 0
}
