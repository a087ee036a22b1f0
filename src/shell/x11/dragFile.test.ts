/*
 * Drags a file from `dragFile` to a second X client on a test server, with the mouse played by the
 * XTEST extension. That client answers the drag messages as a file manager would and keeps the
 * list it is handed. The test presses the button, moves over the client's window, waits for the
 * offer and the picture, then releases and compares the list. It is skipped where there is no X
 * server.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import sharp from 'sharp'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { XTest } from 'x11'
import { hasXServer, startXServer } from '../../../tests/fakes/xServer.ts'
import { ask, connectX11 } from './display.ts'
import { dragFile } from './dragFile.ts'

const LEFT = 1

/** A program beside the application, such as a file manager, and the user between the two. */
async function startFileManager() {
  const { client, root, atom, property, close } = await connectX11()
  const mouse = await ask<XTest>((done) => client.require('xtest', done))
  const names = [
    'XdndAware',
    'XdndPosition',
    'XdndStatus',
    'XdndDrop',
    'XdndFinished',
    'XdndSelection',
    'text/uri-list',
    'list',
  ]
  const atoms = Object.fromEntries(await Promise.all(names.map(async (name) => [name, await atom(name)] as const)))
  const offered = Promise.withResolvers<void>()
  const dropped = Promise.withResolvers<string>()

  const window = client.AllocID()
  // Covers x from 400 to 700 and y from 0 to 300, so the pointer starts outside at (10, 10) and is
  // inside at (500, 100).
  client.CreateWindow(window, root, 400, 0, 300, 300)
  client.ChangeProperty(0, window, atoms.XdndAware, 4, 32, Buffer.of(5, 0, 0, 0))
  client.MapWindow(window)
  client.on('event', async (event) => {
    if (event.name === 'ClientMessage') {
      const [source] = event.data
      if (event.message_type === atoms.XdndPosition) {
        // The 1 after the window sets the lowest bit, by which `dragFile` knows that the drop is
        // accepted.
        client.SendClientMessage(source, source, atoms.XdndStatus, 32, [window, 1, 0, 0, 0], 0)
        offered.resolve()
      }
      if (event.message_type === atoms.XdndDrop) {
        // Asks for the list before it reports the end. The other way round, `dragFile` could close
        // its connection with the request unanswered.
        client.ConvertSelection(window, atoms.XdndSelection, atoms['text/uri-list'], atoms.list, 0)
        client.SendClientMessage(source, source, atoms.XdndFinished, 32, [window, 1, 0, 0, 0], 0)
      }
    }
    if (event.name === 'SelectionNotify') dropped.resolve(String(await property(window, 'list')))
  })
  return {
    close,
    offered: offered.promise,
    dropped: dropped.promise,
    moveTo: (x: number, y: number) => mouse.FakeInput(mouse.MotionNotify, 0, 0, root, x, y),
    press: () => mouse.FakeInput(mouse.ButtonPress, LEFT, 0, 0, 0, 0),
    release: () => mouse.FakeInput(mouse.ButtonRelease, LEFT, 0, 0, 0, 0),
    sync: () => ask((done) => client.sync(done)),
    /** The size and the first pixel of the only other window that shows. */
    async pictureAtPointer() {
      const { children } = await ask<{ children: number[] }>((done) => client.QueryTree(root, done))
      for (const other of children.filter((child) => child !== window)) {
        // Passes over windows that aren't mapped, such as the one from which `dragFile` sends its
        // messages.
        if ((await ask<{ mapState: number }>((done) => client.GetWindowAttributes(other, done))).mapState === 0)
          continue
        const { width, height } = await ask<{ width: number; height: number }>((done) =>
          client.GetGeometry(other, done),
        )
        const { data } = await ask<{ data: Buffer }>((done) => client.GetImage(2, other, 0, 0, 1, 1, 0xffffff, done))
        return [width, height, data.toString('hex', 0, 3)]
      }
      return undefined
    },
  }
}

test.skipIf(!hasXServer)('a dragged file reaches the program that it is dropped on', async () => {
  const server = await startXServer()
  vi.stubEnv('DISPLAY', server.display)
  const fileManager = await startFileManager()
  fileManager.moveTo(10, 10)
  fileManager.press()
  // The button must be down before `dragFile` first asks for the pointer, or its loop ends at
  // once.
  await fileManager.sync()

  const icon = join(await mkdtemp(join(tmpdir(), 'drag-')), 'icon.png')
  onTestFinished(() => rm(dirname(icon), { recursive: true }))
  // Fitted into 128 by 128, it becomes 128 by 64. The server keeps blue first, so `#102030` is
  // read back as `302010`.
  await sharp({ create: { width: 400, height: 200, channels: 3, background: '#102030' } }).toFile(icon)

  // There is no such file, so the picture comes from the icon. The space and the quotes show that
  // the path is encoded.
  const drag = dragFile('/a/ein "Film".mp4', icon)
  fileManager.moveTo(500, 100)
  await fileManager.offered
  await expect.poll(fileManager.pictureAtPointer).toEqual([128, 64, '302010'])
  // Not before the offer: a drag that nobody has accepted ends with `XdndLeave`, and nothing is
  // dropped.
  fileManager.release()
  await drag
  expect(await fileManager.dropped).toBe('file:///a/ein%20%22Film%22.mp4\r\n')
  // Windows of a connection that has closed go a moment later.
  await expect.poll(fileManager.pictureAtPointer).toBeUndefined()
  fileManager.close()
})
