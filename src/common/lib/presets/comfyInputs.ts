import type { ComfyInput, ComfyUiPreset } from '../../types/preset.ts'

/** The settings that reach a node of the workflow, in the preset's order. */
export function comfyInputsOf({ settings }: Pick<ComfyUiPreset, 'settings'>): ComfyInput[] {
  return settings.filter((setting) => 'nodeTitle' in setting)
}
