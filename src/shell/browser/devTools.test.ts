/*
 * Runs the connection over two streams in memory in place of a browser's pipe. The tests write
 * NUL-ended messages as the browser would, and compare what listeners hear, what requests settle
 * with and which bytes went out.
 */
import { PassThrough } from 'node:stream'
import { expect, test, vi } from 'vitest'
import { connectDevTools } from './devTools.ts'

/**
 * Each call makes a fresh connection, so request ids begin at 1 again.
 */
function connect() {
  const toBrowser = new PassThrough()
  const fromBrowser = new PassThrough()
  return { toBrowser, fromBrowser, ...connectDevTools(toBrowser, fromBrowser) }
}

test('messages are whole however the pipe cuts them, also inside a character', async () => {
  const { browser, page, fromBrowser } = connect()
  const heard: unknown[] = []
  page('1').on('Page.javascriptDialogOpening', (event) => heard.push(event))
  browser.on('Target.targetDestroyed', (event) => heard.push(event))

  const bytes = Buffer.from(
    '{"method":"Page.javascriptDialogOpening","params":{"message":"Größe 🔑"},"sessionId":"1"}\0' +
      '{"method":"Target.targetDestroyed","params":{"targetId":"a"}}\0',
  )
  // Byte by byte, "ö" arrives in two parts and the key in four; decoding each part alone would
  // spoil them. The second write brings both messages in one chunk.
  for (const byte of bytes) fromBrowser.write(Buffer.of(byte))
  fromBrowser.write(bytes)
  await new Promise(setImmediate)

  const once = [{ message: 'Größe 🔑' }, { targetId: 'a' }]
  expect(heard).toEqual([...once, ...once])
})

test('a listener that fails costs nobody a message', async () => {
  const { browser, fromBrowser } = connect()
  // Holds back the rethrow, which would otherwise surface as an uncaught error and fail the run.
  const later = vi.spyOn(globalThis, 'queueMicrotask').mockImplementation(() => {})
  const heard: unknown[] = []
  browser.on('Target.targetDestroyed', ({ targetId }) => {
    if (targetId === 'a') throw new Error('No such target')
    heard.push(targetId)
  })
  const event = (targetId: string) => `{"method":"Target.targetDestroyed","params":{"targetId":"${targetId}"}}\0`
  // Both events share one chunk: an error that escaped the first listener call would end the
  // splitting before "b".
  fromBrowser.write(event('a') + event('b'))
  await new Promise(setImmediate)
  const [[tellLater]] = later.mock.calls
  later.mockRestore()
  expect(heard).toEqual(['b'])
  expect(tellLater).toThrow('No such target')
})

test('a message that is too long for a string is passed over, and the next one heard', async () => {
  const { browser, fromBrowser } = connect()
  const heard: unknown[] = []
  browser.on('Target.targetDestroyed', (event) => heard.push(event))
  // Eight writes of 2^26 bytes make 2^29, just more than a string can hold in 64-bit Node.
  const part = Buffer.alloc(2 ** 26, 'x')
  for (let count = 0; count < 8; count += 1) fromBrowser.write(part)
  fromBrowser.write('\0{"method":"Target.targetDestroyed","params":{"targetId":"a"}}\0')
  await new Promise(setImmediate)
  expect(heard).toEqual([{ targetId: 'a' }])
})

test('each answer reaches who asked, and nobody waits for a browser that is gone', async () => {
  const { browser, toBrowser, fromBrowser } = connect()
  const version = browser.send('Browser.getVersion')
  const closed = browser.send('Target.closeTarget', { targetId: 'x' })
  const open = browser.send('Target.getTargets')
  // A request without params leaves the key out, and the browser's own session sends no
  // `sessionId`.
  expect(String(toBrowser.read())).toBe(
    '{"id":1,"method":"Browser.getVersion"}\0{"id":2,"method":"Target.closeTarget","params":{"targetId":"x"}}\0' +
      '{"id":3,"method":"Target.getTargets"}\0',
  )

  // Answers come in reverse order, so only the id can match them. Request 3 gets none and fails
  // when the pipe closes.
  fromBrowser.write('{"id":2,"error":{"message":"No target"}}\0{"id":1,"result":{"product":"Chrome"}}\0')
  fromBrowser.destroy()
  await expect(version).resolves.toEqual({ product: 'Chrome' })
  await expect(closed).rejects.toThrow('Target.closeTarget: No target')
  await expect(open).rejects.toThrow('The browser has ended (Target.getTargets)')
  await expect(browser.send('Target.getTargets')).rejects.toThrow('The browser has ended')
})
