/**
 * A preset's name is its identity in everything that is stored. These follow presets whose name has changed since, and
 * give the name that the user reads.
 */
import { findText } from '../texts.ts'

/** Every former name against today's, never a chain. */
const RENAMED_PRESETS = new Map([
  ['Game Maker', 'Dodo Rurid'],
  ['Game Maker Quick', 'Rudiv Uzovo'],
  ['Dodo Rurid Quick', 'Rudiv Uzovo'],
])

const PRESET_DISPLAY_NAMES = new Map([['Agent', 'Agent Maker']])

export function currentPresetName(name: string): string {
  return RENAMED_PRESETS.get(name) ?? name
}

/**
 * A map keyed `<preset>` or `<preset>:<variant>` under today's names. What is stored under a current name wins; the very
 * same map comes back when nothing changes.
 */
export function renamePresetKeys<Value>(map: Record<string, Value>): Record<string, Value> {
  const entries = Object.entries(map)
  const renamed = entries.flatMap(([key, value]): [string, Value][] => {
    const current = renamedKey(key)
    return current !== key && Object.hasOwn(map, current) ? [] : [[current, value]]
  })
  return entries.some(([key]) => renamedKey(key) !== key) ? Object.fromEntries(renamed) : map
}

/** Shipped presets have names in every language; those of the user's own stay as they are. */
export function presetDisplayName(name: string): string {
  return findText(`@${name}`) ?? PRESET_DISPLAY_NAMES.get(name) ?? name
}

function renamedKey(key: string): string {
  const [name] = key.split(':', 1)
  return currentPresetName(name) + key.slice(name.length)
}
