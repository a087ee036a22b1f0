/**
 * What a model can do is said in layers: what the user noted when adding it, the catalogue, the user's corrections. A
 * layer without an answer leaves the one below in force; a plain "no" is an answer.
 */
import { CAPABILITY_KEYS, type ModelCapabilityValues } from '../../../common/lib/models/modelLibrary.ts'

/** The record without its members that have no value. */
export function pickDefined<Value extends object>(record: Value | undefined): Partial<Value> {
  return Object.fromEntries(Object.entries(record ?? {}).filter(([, value]) => value !== undefined)) as Partial<Value>
}

/** From the lowest layer to the highest. A whole model may be a layer: only its capabilities are taken. */
export function mergeCapabilities(...layers: (ModelCapabilityValues | undefined)[]): ModelCapabilityValues {
  const merged: Record<string, unknown> = {}
  for (const layer of layers) {
    for (const key of CAPABILITY_KEYS) {
      if (layer?.[key] !== undefined) merged[key] = layer[key]
    }
  }
  return merged
}

export function hasCapabilityOverrides(values: ModelCapabilityValues | undefined): boolean {
  return Object.values(values ?? {}).some((value) => value !== undefined)
}
