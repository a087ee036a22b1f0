/**
 * What preset files and other shipped ones say, in the user's language. The translations are kept by the English words, so
 * what users wrote themselves, and what a newer file says, is shown as it stands.
 */
import type { Preset } from '../../../common/types/preset.ts'
import { findText } from '../texts.ts'

/** A description, a tag or a variant's name. */
export function presetText(text = ''): string {
  return findText(`#${text}`) ?? text
}

/** The how-to text; a preset may have one for each variant. */
export function extendedDescriptionText(preset: Preset | null | undefined, variant?: string): string | undefined {
  const text = ownText(preset?.extendedDescription, variant)
  return text && presetText(text)
}

function ownText(text: Preset['extendedDescription'], variant?: string): string | undefined {
  if (text === undefined || typeof text === 'string') return text
  return variant !== undefined && Object.hasOwn(text, variant) ? text[variant] : Object.values(text)[0]
}
