/**
 * The presets with their variants applied. It takes the schemas to make them, and the window starts without those: so they
 * are made while the catalogue loads, for the few presets that have variants.
 */
import type { Preset } from '../../../common/types/preset.ts'

const applied = new WeakMap<Preset, ReadonlyMap<string, Preset>>()

export async function applyVariants(preset: Preset): Promise<Preset> {
  if (!preset.variants?.length) return preset
  const { applyVariant } = await import('../../../common/lib/presets/applyVariant.ts')
  applied.set(preset, new Map(preset.variants.map(({ name }) => [name, applyVariant(preset, name)])))
  return preset
}

export function variantOf(preset: Preset, name: string): Preset {
  return applied.get(preset)?.get(name) ?? preset
}
