/** An X server of a test's own, without a screen, and a person in front of it who opens windows and presses keys. */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { onTestFinished } from 'vitest'
import { connectX11 } from '../../src/shell/x11/connection.ts'

declare module 'x11' {
  interface X11Client {
    CreateWindow(
      id: number, parent: number, x: number, y: number, width: number, height: number, borderWidth: number, depth: number,
      kind: number, visual: number, values: { backgroundPixel: number; overrideRedirect?: boolean },
    ): void
    ChangeProperty(mode: 0, window: number, name: number, type: number, format: 8, data: Buffer): void
    MapWindow(id: number): void
    UnmapWindow(id: number): void
    DestroyWindow(id: number): void
    require(extension: 'xtest', callback: (error: Error | null, xtest: XTestExtension) => void): void
  }
  interface XTestExtension {
    KeyPress: number
    KeyRelease: number
    FakeInput(type: number, keycode: number, time: number, window: number, x: number, y: number): void
  }
}

export const hasXServer = spawnSync('Xvfb', ['-help']).error === undefined

export interface TestWindow { title?: string; colour: number; x: number; y: number; width: number; height: number }

export async function startXServer() {
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '800x600x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  onTestFinished(async () => {
    const ended = once(server, 'exit')
    server.kill()
    await ended
  })
  const [number] = await once(server.stdio[3]!, 'data') as [Buffer]
  const display = `:${number.toString().trim()}`
  const { client, root, ask, display: { min_keycode: firstKeycode, max_keycode: lastKeycode } } = await connectX11(display)
  const xtest = await ask<import('x11').XTestExtension>(answer => client.require('xtest', answer))
  const mapping = await ask<number[][]>(answer => client.GetKeyboardMapping(firstKeycode, lastKeycode - firstKeycode + 1, answer))

  return {
    display,
    async open({ title, colour, x, y, width, height }: TestWindow): Promise<number> {
      const id = client.AllocID()
      client.CreateWindow(id, root, x, y, width, height, 0, 0, 0, 0, { backgroundPixel: colour })
      if (title !== undefined) client.ChangeProperty(0, id, client.atoms.WM_NAME!, client.atoms.STRING!, 8, Buffer.from(title))
      client.MapWindow(id)
      await client.sync()
      return id
    },
    async hide(window: number) {
      client.UnmapWindow(window)
      await client.sync()
    },
    /** Presses the keys in order and lets them go again. */
    async press(...keysyms: number[]) {
      const keycodes = keysyms.map(keysym => firstKeycode + mapping.findIndex(row => row.includes(keysym)))
      // No hand is faster than a few milliseconds.
      for (const keycode of keycodes) xtest.FakeInput(xtest.KeyPress, keycode, 5, 0, 0, 0)
      for (const keycode of keycodes.toReversed()) xtest.FakeInput(xtest.KeyRelease, keycode, 0, 0, 0, 0)
      await client.sync()
    },
  }
}
