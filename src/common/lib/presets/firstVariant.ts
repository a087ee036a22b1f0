/*
 * Gives the first variant's name, or undefined without any variants.
 */
import type { Preset } from '../../types/preset.ts'

export function getFirstVariantName(preset: Pick<Preset, 'variants'>): string | undefined {
  return preset.variants?.[0]?.name
}
