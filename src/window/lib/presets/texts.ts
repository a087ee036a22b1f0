import type { Preset } from '../../../common/types/preset.ts'

/** The how-to text; a preset may have one for each variant. */
export function extendedDescriptionText(preset: Preset | null | undefined, variant?: string): string | undefined {
  const text = preset?.extendedDescription
  if (text === undefined || typeof text === 'string') return text
  return variant !== undefined && Object.hasOwn(text, variant) ? text[variant] : Object.values(text)[0]
}
