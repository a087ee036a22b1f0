/**
 * Fields of a store that an older version kept in the browser's storage, until they are uploaded to a file. Their text
 * is taken once, at the start: a store that still keeps other fields under the key may write it anew at any time.
 */
import { isRecord } from '../../../common/lib/isRecord.ts'
import { demoAwareStorage } from '../../lib/storage/demoAwareStorage.ts'

interface LegacyFields {
  /** The whole text under the key, as it was found. */
  raw: string | null
  /** A fresh copy of the fields that were there; nothing when there were none. */
  read(): Record<string, unknown> | undefined
  /** Takes the fields out of the storage; only the first call does anything. */
  forget(): void
}

/** `isShared`: other fields live under the key too, and stay. */
export function captureLegacyFields(key: string, names: string[], isShared: boolean): LegacyFields {
  const raw = demoAwareStorage.getItem(key)
  let isForgotten = false
  return {
    raw,
    read() {
      const stored = parse(raw)
      const found = names.filter((name) => Object.hasOwn(stored, name))
      return found.length > 0 ? Object.fromEntries(found.map((name) => [name, stored[name]])) : undefined
    },
    forget() {
      if (isForgotten) return
      isForgotten = true
      // What the storage keeps all the same is looked at again at the next start, when the file has the section.
      if (isShared) removeFields(key, names)
      else demoAwareStorage.removeItem(key)
    },
  }
}

function removeFields(key: string, names: string[]): void {
  const stored = Object.entries(parse(demoAwareStorage.getItem(key)))
  const rest = stored.filter(([name]) => !names.includes(name))
  if (rest.length === stored.length) return
  if (rest.length === 0) demoAwareStorage.removeItem(key)
  else demoAwareStorage.setItem(key, JSON.stringify(Object.fromEntries(rest)))
}

function parse(text: string | null): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(text ?? '{}')
    return isRecord(value) ? value : {}
  } catch {
    return {}
  }
}
