/**
 * The browser's storage for the few store fields that live there. In an ephemeral Shared Use run everything goes to the
 * session's storage, so such a run neither sees nor changes what the user has stored, and is forgotten when it ends.
 */
import type { SharedUseOptions } from '../../common/types/settings.ts'

export function isDemoModeActive(): boolean {
  return globalThis.__ZMBX_DEMO_MODE__ === true
}

/** null while Shared Use is off. */
export function sharedUseOptions(): SharedUseOptions | null {
  return globalThis.__ZMBX_SHARED_USE__ ?? null
}

export const demoAwareStorage = {
  getItem: (key: string): string | null => storage().getItem(key),
  setItem: (key: string, text: string): void => storage().setItem(key, text),
  removeItem: (key: string): void => storage().removeItem(key),
}

function storage(): Storage {
  return isDemoModeActive() ? sessionStorage : localStorage
}
