/** Reads a preset from any parsed JSON. One bad file never costs the others: the caller skips what comes back empty. */
import { PresetSchema, type ComfyUiPreset, type Preset } from '../../types/preset.ts'

/** Where problems with presets are told; the console unless a caller has something better. */
export interface PresetLog {
  error(...message: unknown[]): void
  warn(...message: unknown[]): void
}

export function validatePreset(input: unknown, log: PresetLog = console): Preset | undefined {
  try {
    const result = PresetSchema.safeParse(input)
    if (result.success) return result.data
    const issues = result.error.issues.map((issue) => `${issue.path.join('.')}: ${issue.message}`).join(', ')
    log.error(`Preset validation failed for "${nameOf(input)}": ${issues}`)
  } catch (error) {
    log.error('Unexpected error during preset validation:', error)
  }
  return undefined
}

/** Whether the workflow can't run without a typed prompt. */
export function presetRequiresUserPrompt(preset: ComfyUiPreset): boolean {
  return preset.settings.some((setting) => setting.settingName === 'prompt' && setting.modifiable)
}

function nameOf(input: unknown): string {
  const hasName = typeof input === 'object' && input !== null && 'name' in input && input.name
  return hasName ? String(input.name) : 'unknown'
}
