/**
 * The presets with their variants applied. It takes the schemas to make them, and the window starts without those: so they
 * come from the main process, beside the presets.
 */
import type { Preset } from '../../../common/types/preset.ts'

const applied = new WeakMap<Preset, ReadonlyMap<string, Preset>>()

/** `variants` in the order in which the preset names them. */
export function keepVariants(preset: Preset, variants: Preset[]): void {
  applied.set(preset, new Map(variants.map((variant, index) => [preset.variants?.[index]?.name ?? '', variant])))
}

export function variantOf(preset: Preset, name: string): Preset {
  return applied.get(preset)?.get(name) ?? preset
}
