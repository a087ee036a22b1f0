/** Which media workflows the tools of a model may use, and which one they reach for by themselves. */
import type { ComfyUiPreset, Preset } from '../../../types/preset.ts'

const TOOL_CATEGORIES: Readonly<Record<string, readonly string[]>> = {
  comfyUI: ['create-images', 'create-videos'],
  comfyUiImageEdit: ['edit-images'],
}

/** By slot: a tool's name, a colon and a media type. */
const INITIAL_DEFAULT_WORKFLOWS: Readonly<Record<string, string>> = {
  'comfyUI:image': 'Draft Image',
  'comfyUiImageEdit:image': 'Edit By Prompt',
}

/** Whether the tool could run it, were it on. */
export function isWorkflowOf(tool: string, preset: Preset): preset is ComfyUiPreset {
  return preset.type === 'comfy' && TOOL_CATEGORIES[tool]?.includes(preset.toolCategory ?? '') === true
}

/** On, unless switched off. */
export function isWorkflowEnabled(enablement: Readonly<Record<string, boolean>>, presetName: string): boolean {
  return enablement[presetName] ?? true
}

/** A stored choice that is off or deleted now yields to the next rule, and counts again when it is back. */
export function resolveDefaultWorkflow(
  stored: Readonly<Record<string, string>>,
  slot: string,
  available: readonly string[],
): string | null {
  const wishes = [stored[slot], INITIAL_DEFAULT_WORKFLOWS[slot]]
  return wishes.find((name) => name !== undefined && available.includes(name)) ?? available[0] ?? null
}
