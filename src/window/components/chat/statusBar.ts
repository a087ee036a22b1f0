/** What the row above the prompt says about the model, its engine and its device. */
import type { InferenceDevice } from '../../../common/types/services.ts'
import { t, type MessageKey } from '../../lib/texts.ts'

interface DeviceBadge {
  name: string
  category: 'gpu' | 'npu' | 'cpu'
  categoryLabel: string
}

/** A device's record doesn't say what it is, so its names have to. */
export function classifyInferenceDevice({ id, name }: Pick<InferenceDevice, 'id' | 'name'>): DeviceBadge {
  const text = `${id} ${name}`.toUpperCase()
  const category = text.includes('NPU') ? 'npu' : /\bCPU\b/.test(text) ? 'cpu' : 'gpu'
  return { name: name || id, category, categoryLabel: category.toUpperCase() }
}

/** A model's own name, without where it lies and how it is stored. */
export function shortModelName(name: string): string {
  return name
    .split('/')
    .at(-1)!
    .replace(/\.(?:gguf|bin|safetensors)$/i, '')
}

/** By what the figures are called in English; others, such as a card's own name, are the same in every language. */
const FIGURES: Record<string, MessageKey> = {
  System: 'COMPUTE_METRICS_SYSTEM',
  Dedicated: 'COMPUTE_METRICS_DEDICATED',
  Shared: 'COMPUTE_METRICS_SHARED',
  Memory: 'COMPUTE_METRICS_MEMORY',
  Load: 'COMPUTE_METRICS_LOAD',
  Clock: 'COMPUTE_METRICS_CLOCK',
  Power: 'COMPUTE_METRICS_POWER',
}

export function figureName(label: string): string {
  return Object.hasOwn(FIGURES, label) ? t(FIGURES[label]!) : label
}
