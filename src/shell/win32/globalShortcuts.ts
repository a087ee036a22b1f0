/**
 * Shortcuts on Windows. The system puts a press into the queue of the thread that asked for it, so that queue is looked
 * at.
 */
import type { GlobalShortcuts } from '../desktop.ts'
import { loadKoffi, systemLibrary } from './libraries.ts'

const modifierFlags: Record<string, number | undefined> = { Alt: 1, Control: 2, Ctrl: 2, Shift: 4, Super: 8 }
/**
 * Keys that are held down count as one press.
 */
const NO_REPEAT = 0x4000
const HOTKEY_MESSAGE = 0x0312
const REMOVE = 1
/** Nobody notices so short a wait, and it costs nothing while no shortcut is registered. */
const LOOK_EVERY_MS = 50

/**
 * The library is loaded with the first registration. Each shortcut has an id for the system and a
 * timer that looks for its presses; `registered` holds both until `release`.
 */
export function createWindowsShortcuts(libraryPath = systemLibrary): GlobalShortcuts {
  const registered = new Map<string, { id: number; timer: NodeJS.Timeout }>()
  let functions: ReturnType<typeof bind> | undefined
  let lastId = 0

  async function release(keys: string): Promise<void> {
    const shortcut = registered.get(keys)
    if (!shortcut) return
    clearInterval(shortcut.timer)
    // `functions` is set here: an entry gets into the map only after `register` has bound them.
    functions!.unregisterHotKey(null, shortcut.id)
    registered.delete(keys)
  }

  return {
    release,
    async register(keys, onPress) {
      // Keys that are registered again would otherwise keep their old id and timer, which nothing
      // could end any more.
      await release(keys)
      const { registerHotKey, peekMessage } = (functions ??= bind(libraryPath))
      const words = keys.split('+')
      const key = words.pop()!.toUpperCase().charCodeAt(0)
      // "Control+Shift+k" leaves the key "K", code 75, and the flags 0x4000 | 2 | 4 = 0x4006. An
      // unknown word adds no flag.
      const modifiers = words.reduce((flags, word) => flags | (modifierFlags[word] ?? 0), NO_REPEAT)
      const id = (lastId += 1)
      // The system refuses keys that another program has registered. Nothing is kept then, so a
      // later `release` does nothing.
      if (!registerHotKey(null, id, modifiers, key)) return false
      const timer = setInterval(() => {
        const message = { id: 0 }
        while (peekMessage(message, null, HOTKEY_MESSAGE, HOTKEY_MESSAGE, REMOVE))
          if (Number(message.id) === id) onPress()
      }, LOOK_EVERY_MS)
      registered.set(keys, { id, timer })
      return true
    },
  }
}

function bind(libraryPath: typeof systemLibrary) {
  const { load, out, pointer, struct } = loadKoffi()
  const user32 = load(libraryPath('user32'))
  // Order and sizes must match the system's MSG structure; the names are free.
  const Message = struct({
    window: 'void *',
    message: 'uint32',
    id: 'uintptr_t',
    keys: 'intptr_t',
    time: 'uint32',
    x: 'int32',
    y: 'int32',
  })
  return {
    registerHotKey: user32.func('__stdcall', 'RegisterHotKey', 'int32', ['void *', 'int32', 'uint32', 'uint32']),
    unregisterHotKey: user32.func('__stdcall', 'UnregisterHotKey', 'int32', ['void *', 'int32']),
    peekMessage: user32.func('__stdcall', 'PeekMessageW', 'int32', [
      out(pointer(Message)),
      'void *',
      'uint32',
      'uint32',
      'uint32',
    ]),
  }
}
