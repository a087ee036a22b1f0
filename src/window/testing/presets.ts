/** The smallest presets that are valid, and as the main process sends them. */
import { applyVariant } from '../../common/lib/presets/applyVariant.ts'
import {
  ChatPresetSchema,
  ComfyUiPresetSchema,
  type ChatPreset,
  type ComfyUiPreset,
  type Preset,
  type PresetFile,
} from '../../common/types/preset.ts'

/**
 * The schema's parse fills in what is left out and throws on fields that don't fit, so a mistake
 * in a test shows up here. The given fields come last and replace the values before them.
 */
export function chatPreset(name: string, fields: Partial<ChatPreset> = {}): ChatPreset {
  return ChatPresetSchema.parse({ type: 'chat', name, category: 'chat', backends: ['llamaCPP'], ...fields })
}

export function comfyPreset(name: string, fields: Partial<ComfyUiPreset> = {}): ComfyUiPreset {
  return ComfyUiPresetSchema.parse({
    type: 'comfy',
    name,
    category: 'create-images',
    backend: 'comfyui',
    comfyUiApiWorkflow: {},
    ...fields,
  })
}

/**
 * Each preset goes out twice, as JSON text and as an object. Variants are worked out by name from
 * the same preset; one without variants gets `undefined` there, not an empty list.
 */
export function asFiles(...presets: Preset[]): PresetFile[] {
  return presets.map((preset) => ({
    content: JSON.stringify(preset),
    image: null,
    preset,
    variants: preset.variants?.map(({ name }) => applyVariant(preset, name)),
  }))
}
