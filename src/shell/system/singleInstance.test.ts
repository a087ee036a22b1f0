/*
 * Tries the lock with real sockets. The first test needs a second process, because it kills the
 * holder of the name; the others hold the name and call it from this process. Each test makes up a
 * folder of its own, so the names don't meet those of other tests or of a running application.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { connect } from 'node:net'
import { expect, test, vi } from 'vitest'
import { instanceAddress, requestSingleInstance } from './singleInstance.ts'

test("a second start is told to the first, and one that was killed stands in nobody's way", async () => {
  const folder = `/folder/${crypto.randomUUID()}`
  // Code given with `-e` has no file of its own to resolve a relative import from, so it gets the
  // full address.
  const module = new URL('./singleInstance.ts', import.meta.url).href
  const first = spawn(
    process.execPath,
    [
      '--input-type=module',
      '-e',
      `
    const { requestSingleInstance } = await import(${JSON.stringify(module)})
    await requestSingleInstance(${JSON.stringify(folder)}, argv => console.log(JSON.stringify(argv)))
    console.log('ready')
    setInterval(() => {}, 1000)`,
    ],
    { stdio: ['ignore', 'pipe', 'inherit'] },
  )
  // The first output is "ready", printed once the name is taken.
  await once(first.stdout, 'data')

  // Listens before the second start, whose arguments could otherwise be printed before anybody
  // waits for them.
  const told = once(first.stdout, 'data')
  expect(await requestSingleInstance(folder, () => {})).toBeNull()
  expect(JSON.parse(String((await told)[0]))).toEqual(process.argv)

  first.kill('SIGKILL')
  await once(first, 'exit')
  const lock = await requestSingleInstance(folder, () => {})
  expect(lock).not.toBeNull()
  lock?.release()
})

test('other programs can knock at the name without harm', async () => {
  const folder = `/folder/${crypto.randomUUID()}`
  const onSecondInstance = vi.fn()
  const lock = await requestSingleInstance(folder, onSecondInstance)
  for (const text of ['no JSON\n', '{"a":1}\n', '[1]\n']) {
    // Each text ends with a line break, so it is parsed, found to be no list of strings, and still
    // answered with the greeting.
    const socket = connect(instanceAddress(folder), () => socket.write(text))
    await once(socket, 'data')
    socket.destroy()
  }
  // One that never stops talking is cut off before it fills the memory.
  const endless = connect(instanceAddress(folder)).on('error', () => {})
  const talk = () => {
    // `write` returns false once the socket's buffer is full; that ends the loop until `drain`
    // starts it again.
    while (endless.write(Buffer.alloc(1_000_000, 'x')));
  }
  endless.on('drain', talk)
  talk()
  await new Promise((resolve) => endless.on('close', resolve))
  expect(onSecondInstance).not.toHaveBeenCalled()
  lock?.release()
})

test.runIf(process.platform === 'linux')('another user who takes the name keeps nobody from starting', async () => {
  const folder = `/folder/${crypto.randomUUID()}`
  const onSecondInstance = vi.fn()
  const theirs = await requestSingleInstance(folder, onSecondInstance)
  // The name is built from the user's name, not this number, so the second request still meets the
  // first one's socket.
  vi.spyOn(process, 'getuid').mockReturnValue(process.getuid!() + 1)
  expect(await requestSingleInstance(folder, () => {})).not.toBeNull()
  vi.restoreAllMocks()
  expect(onSecondInstance).not.toHaveBeenCalled()
  theirs?.release()
})
