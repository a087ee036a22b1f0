/**
 * Keeps a store's named fields in the browser's storage, as one JSON object under one key. Other fields under the key
 * stay as they are: a file-backed preference may still have to upload them.
 */
import { watch, type Ref } from 'vue'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { demoAwareStorage } from './demoAwareStorage.ts'

/** Call it while the store is set up: it restores the fields at once and writes them back after each change. */
export function persistPick(key: string, fields: Record<string, Ref>): void {
  const stored = read(key)
  for (const [name, field] of Object.entries(fields)) {
    if (Object.hasOwn(stored, name) && isSameKind(stored[name], field.value)) field.value = stored[name]
  }
  watch(Object.values(fields), () => write(key, fields), { deep: true })
}

function read(key: string): Record<string, unknown> {
  try {
    const stored: unknown = JSON.parse(demoAwareStorage.getItem(key) ?? '{}')
    return isRecord(stored) ? stored : {}
  } catch {
    return {}
  }
}

function write(key: string, fields: Record<string, Ref>): void {
  const picked = Object.fromEntries(Object.entries(fields).map(([name, field]) => [name, field.value]))
  demoAwareStorage.setItem(key, JSON.stringify({ ...read(key), ...picked }))
}

/** A damaged value must not reach a store that expects a map; a field without a value takes anything. */
export function isSameKind(value: unknown, current: unknown): boolean {
  if (current === null || current === undefined) return true
  return value !== null && typeof value === typeof current && Array.isArray(value) === Array.isArray(current)
}
