/** An X server of a test's own, without a screen, and a person in front of it who opens windows and presses keys. */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { createRequire } from 'node:module'
import { onTestFinished } from 'vitest'

/**
 * Node's callback shape: the error comes first and is null on success. `ask` below turns any
 * request of this shape into a promise.
 */
type Done<Answer = unknown> = (error: Error | null, answer: Answer) => void

/** What this person asks of the server. */
interface Client {
  atoms: { WM_NAME: number; STRING: number }
  AllocID(): number
  CreateWindow(
    id: number,
    parent: number,
    x: number,
    y: number,
    width: number,
    height: number,
    borderWidth: number,
    depth: number,
    kind: number,
    visual: number,
    values: { backgroundPixel: number },
  ): void
  ChangeProperty(mode: number, window: number, name: number, type: number, bits: number, data: Buffer): void
  MapWindow(id: number): void
  UnmapWindow(id: number): void
  GetKeyboardMapping(first: number, count: number, done: Done<number[][]>): void
  /**
   * Extensions aren't part of the basic client. The object that comes back here is what sends the
   * faked key events.
   */
  require(extension: 'xtest', done: Done<XTest>): void
  sync(done: Done): void
}

/**
 * `KeyPress` and `KeyRelease` are the values to hand to `FakeInput` as its `type`.
 */
interface XTest {
  KeyPress: number
  KeyRelease: number
  FakeInput(type: number, keycode: number, time: number, window: number, x: number, y: number): void
}

interface Connection {
  client: Client
  screen: [{ root: number }]
  min_keycode: number
  max_keycode: number
}

const x11: { createClient(options: { display: string; shm: false }, done: Done<Connection>): void } = createRequire(
  import.meta.url,
)('x11')

/**
 * `spawnSync` sets `error` when the program can't be started at all, so the exit code of `-help`
 * plays no part.
 */
export const hasXServer = spawnSync('Xvfb', ['-help']).error === undefined

interface TestWindow {
  title?: string
  colour: number
  x: number
  y: number
  width: number
  height: number
}

/**
 * Has to be called while a test runs, since `onTestFinished` ties the server's life to that test.
 * The returned methods share one connection and the keyboard mapping read at the start.
 */
export async function startXServer() {
  // With `-displayfd 3` the server picks a free display itself and writes its number to descriptor
  // 3, the fourth entry of `stdio`. So servers of several tests don't compete for a number.
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '800x600x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  onTestFinished(async () => {
    // Listens before the kill, so that the exit can't be missed.
    const ended = once(server, 'exit')
    server.kill()
    await ended
  })
  // The number comes once the server takes connections: "99\n" becomes ":99".
  const [number] = (await once(server.stdio[3]!, 'data')) as [Buffer]
  const display = `:${number.toString().trim()}`
  const {
    client,
    screen: [{ root }],
    min_keycode: firstKeycode,
    max_keycode: lastKeycode,
  } = await ask<Connection>((done) => x11.createClient({ display, shm: false }, done))
  const xtest = await ask<XTest>((done) => client.require('xtest', done))
  // One row of keysyms for each keycode, the first row belonging to `firstKeycode`. From 8 to 255
  // that is 255 - 8 + 1 = 248 rows.
  const mapping = await ask<number[][]>((done) =>
    client.GetKeyboardMapping(firstKeycode, lastKeycode - firstKeycode + 1, done),
  )
  // Requests such as `MapWindow` bring no answer. This round trip makes sure that the server has
  // worked off those sent before it.
  const sync = () => ask((done) => client.sync(done))

  return {
    display,
    async open({ title, colour, x, y, width, height }: TestWindow): Promise<number> {
      const id = client.AllocID()
      // The four zeros are no border, then depth, class and visual taken from the parent.
      client.CreateWindow(id, root, x, y, width, height, 0, 0, 0, 0, { backgroundPixel: colour })
      if (title !== undefined)
        client.ChangeProperty(0, id, client.atoms.WM_NAME, client.atoms.STRING, 8, Buffer.from(title))
      client.MapWindow(id)
      await sync()
      return id
    },
    async hide(window: number) {
      client.UnmapWindow(window)
      await sync()
    },
    /** Presses the keys in order and lets them go again. */
    async press(...keysyms: number[]) {
      // With a first keycode of 8, a keysym in row 30 gives 38. A row holds the keysyms with and
      // without Shift, so Shift has to be passed as a key of its own.
      const keycodes = keysyms.map((keysym) => firstKeycode + mapping.findIndex((row) => row.includes(keysym)))
      // No hand is faster than a few milliseconds.
      for (const keycode of keycodes) xtest.FakeInput(xtest.KeyPress, keycode, 5, 0, 0, 0)
      // In reverse, so that a modifier pressed first is held until the other keys are up.
      for (const keycode of keycodes.toReversed()) xtest.FakeInput(xtest.KeyRelease, keycode, 0, 0, 0, 0)
      await sync()
    },
  }
}

function ask<Answer>(request: (done: Done<Answer>) => void): Promise<Answer> {
  return new Promise((resolve, reject) => request((error, answer) => (error ? reject(error) : resolve(answer))))
}
