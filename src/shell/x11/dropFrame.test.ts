/*
 * Puts a window inside a frame window and lists it on the root as managed before dropFrame starts,
 * so it can't be found among the root's children, only through _NET_CLIENT_LIST.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { hasXServer, startXServer } from '../../../tests/fakes/xServer.ts'
import { ask, connectX11 } from './display.ts'
import { dropFrame } from './dropFrame.ts'

const STRING = 31
const WINDOW = 33
const words = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer)

test.skipIf(!hasXServer)('a window that the window manager has framed already loses its frame, too', async () => {
  const { display } = await startXServer()
  vi.stubEnv('DISPLAY', display)
  onTestFinished(() => void vi.unstubAllEnvs())
  const { client, root, atom, property, close } = await connectX11()
  const [hints, name, managed] = await Promise.all(['_MOTIF_WM_HINTS', 'WM_CLASS', '_NET_CLIENT_LIST'].map(atom))
  const [frame, window] = [client.AllocID(), client.AllocID()]
  client.CreateWindow(frame, root, 0, 0, 300, 320)
  client.CreateWindow(window, frame, 0, 20, 300, 300)
  // Its first name must equal what windowClass makes of the address below: host app.localhost,
  // then _, then /1 turned into _1.
  client.ChangeProperty(0, window, name, STRING, 8, Buffer.from('app.localhost__1\0Zembrix\0'))
  // The 1 in third place asks for a frame, and the poll below waits until it is 0.
  client.ChangeProperty(0, window, hints, hints, 32, words(2, 0, 1, 0, 0))
  client.ChangeProperty(0, root, managed, WINDOW, 32, words(window))
  await ask((done) => client.sync(done))

  const release = await dropFrame('https://app.localhost/1')
  await expect.poll(() => property(window, '_MOTIF_WM_HINTS')).toEqual(words(2, 0, 0, 0, 0))
  release()
  close()
})
