/** Shortcuts by key grab: the X server sends the keys here, whichever program has the focus. */
import type { GlobalShortcuts } from '../desktop.ts'
import { ask, connectX11, type X11Display } from './display.ts'

const modifierMasks: Record<string, number | undefined> = { Shift: 1, Control: 4, Ctrl: 4, Alt: 8, Super: 64 }
const CAPS_LOCK = 2
const NUM_LOCK = 16
/** The keys must work whatever is locked, and a grab holds for exactly one state of the modifiers. */
const LOCKS = [0, CAPS_LOCK, NUM_LOCK, CAPS_LOCK | NUM_LOCK]
/** Other programs go on getting their keys. */
const ASYNCHRONOUS = 1

export function createX11Shortcuts(): GlobalShortcuts {
  /** Closing a connection gives its keys back. */
  const displays = new Map<string, X11Display>()

  async function release(keys: string): Promise<void> {
    displays.get(keys)?.close()
    displays.delete(keys)
  }

  return {
    release,
    async register(keys, onPress) {
      await release(keys)
      const display = await connectX11().catch(() => undefined)
      if (!display) return false
      const isGrabbed = await grab(display, keys, onPress).catch(() => false)
      if (!isGrabbed) {
        display.close()
        return false
      }
      // Of two registrations at once the later one holds.
      await release(keys)
      displays.set(keys, display)
      return true
    },
  }
}

async function grab({ client, root, keycodes }: X11Display, keys: string, onPress: () => void): Promise<boolean> {
  const words = keys.split('+')
  const symbol = words.pop()!.toLowerCase().charCodeAt(0)
  const modifiers = words.reduce((mask, word) => mask | (modifierMasks[word] ?? 0), 0)
  const mapping = await ask<number[][]>((done) => client.GetKeyboardMapping(keycodes.first, keycodes.count, done))
  const row = mapping.findIndex((symbols) => symbols.includes(symbol))
  if (row < 0) return false

  // A key that is held down repeats as releases and presses of the same moment.
  let releasedAt: number | undefined
  client.on('event', (event) => {
    if (event.name === 'KeyRelease') releasedAt = event.time
    else if (event.name === 'KeyPress' && event.time !== releasedAt) onPress()
  })
  // Refused when another program holds the keys.
  await Promise.all(
    LOCKS.map((lock) =>
      ask<unknown>((done) =>
        client.GrabKey(root, 0, modifiers | lock, keycodes.first + row, ASYNCHRONOUS, ASYNCHRONOUS, done),
      ),
    ),
  )
  return true
}
