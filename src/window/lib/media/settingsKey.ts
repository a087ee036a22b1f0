/** Under which a preset's saved settings are kept: each variant has its own. */
export function presetSettingsKey(preset: string, variant?: string | null): string {
  return variant ? `${preset}:${variant}` : preset
}
