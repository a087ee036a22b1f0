import { expect, test, vi } from 'vitest'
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
  client.CreateWindow(window, root, 400, 0, 300, 300)
  client.ChangeProperty(0, window, atoms.XdndAware, 4, 32, Buffer.of(5, 0, 0, 0))
  client.MapWindow(window)
  client.on('event', async (event) => {
    if (event.name === 'ClientMessage') {
      const [source] = event.data
      if (event.message_type === atoms.XdndPosition) {
        client.SendClientMessage(source, source, atoms.XdndStatus, 32, [window, 1, 0, 0, 0], 0)
        offered.resolve()
      }
      if (event.message_type === atoms.XdndDrop) {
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
  }
}

test.skipIf(!hasXServer)('a dragged file reaches the program that it is dropped on', async () => {
  const server = await startXServer()
  vi.stubEnv('DISPLAY', server.display)
  const fileManager = await startFileManager()
  fileManager.moveTo(10, 10)
  fileManager.press()
  await fileManager.sync()

  const drag = dragFile('/a/ein "Bild".png')
  fileManager.moveTo(500, 100)
  await fileManager.offered
  fileManager.release()
  await drag
  expect(await fileManager.dropped).toBe('file:///a/ein%20%22Bild%22.png\r\n')
  fileManager.close()
})
