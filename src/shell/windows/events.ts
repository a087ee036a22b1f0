/*
 * Keeps a set of listeners for each window event; `on` hands back the function that removes the
 * listener again, and `emit` calls them synchronously in the order they were added.
 */
import type { ShellWindowEvents } from '../types.ts'

type Name = keyof ShellWindowEvents
type Listeners = { [Key in Name]: Set<(...args: ShellWindowEvents[Key]) => void> }

interface WindowEvents {
  on<Key extends Name>(name: Key, listener: (...args: ShellWindowEvents[Key]) => void): () => void
  emit<Key extends Name>(name: Key, ...args: ShellWindowEvents[Key]): void
}

export function createWindowEvents(): WindowEvents {
  const listeners: Listeners = {
    loaded: new Set(),
    loadFailed: new Set(),
    console: new Set(),
    pageDestroyed: new Set(),
    crashed: new Set(),
    unresponsive: new Set(),
    closed: new Set(),
  }
  return {
    on(name, listener) {
      // A function added twice is held once, and either remover ends it.
      listeners[name].add(listener)
      return () => void listeners[name].delete(listener)
    },
    emit(name, ...args) {
      // A listener that throws keeps the later ones from being called.
      for (const listener of listeners[name]) listener(...args)
    },
  }
}
