/**
 * The browser's storage for the few store fields that live there. In an ephemeral Shared Use run everything goes to the
 * session's storage, so such a run neither sees nor changes what the user has stored, and is forgotten when it ends.
 * A storage that refuses is an empty one that keeps nothing: no feature fails over it.
 */
import type { SharedUseOptions } from '../../../common/types/settings.ts'

export function isDemoModeActive(): boolean {
  return globalThis.__ZMBX_DEMO_MODE__ === true
}

/** null while Shared Use is off. */
export function sharedUseOptions(): SharedUseOptions | null {
  return globalThis.__ZMBX_SHARED_USE__ ?? null
}

export const demoAwareStorage = {
  getItem: (key: string): string | null => attempt(key, (storage) => storage.getItem(key)) ?? null,
  setItem: (key: string, text: string): void => attempt(key, (storage) => storage.setItem(key, text)),
  removeItem: (key: string): void => attempt(key, (storage) => storage.removeItem(key)),
}

function attempt<Answer>(key: string, work: (storage: Storage) => Answer): Answer | undefined {
  try {
    return work(isDemoModeActive() ? sessionStorage : localStorage)
  } catch (error) {
    console.warn(`The browser's storage refused "${key}":`, error)
    return undefined
  }
}
