/**
 * What a media run was asked for, as its trace tells it: a few plain attributes to filter runs by, and the whole picture for
 * whoever reads one trace. Workflows take whole pictures as inputs; those are told by kind and size and never copied.
 */
import type { GenerationSettings } from '../../types/media.ts'
import type { ComfyInput } from '../../types/preset.ts'

/** Absent values are left out of the trace. */
export type TraceAttributes = Record<string, string | number | boolean | undefined>

/** One input of the workflow, as the run resolved it. */
export interface TracedComfyInput {
  nodeTitle: string
  nodeInput: string
  type: ComfyInput['type']
  value: unknown
}

interface ComfyRun {
  preset: string
  variant?: string
  mode: string
  mediaType?: string
  /** Its seed may still be the wildcard -1. */
  settings: GenerationSettings
  /** The first of the batch. */
  seed?: number
  batchSize?: number
  keepModelsLoaded?: boolean
  inputs?: TracedComfyInput[]
  hasSourceImage?: boolean
}

export interface TracedComfyRun {
  attributes: TraceAttributes
  input: Record<string, unknown>
}

/** In UTF-16 units. */
const LONGEST_VALUE = 300
const LONGEST_PROMPT = 2000
const MEDIA_INPUTS = new Set<string>(['image', 'video', 'inpaintMask', 'outpaintCanvas'])
const KIB = 1024

export function comfyTraceParameters(run: ComfyRun): TracedComfyRun {
  const { preset, mode, mediaType, settings, batchSize, keepModelsLoaded, inputs = [], hasSourceImage } = run
  const { prompt, negativePrompt, inferenceSteps: steps, width, height, resolution } = settings
  const variant = run.variant ?? settings.variant
  const seed = run.seed ?? settings.seed
  // "None" stands for an optional model that wasn't chosen.
  const models = inputs.flatMap(({ type, value }) =>
    type === 'model' && typeof value === 'string' && value !== '' && value !== 'None' ? [value] : [],
  )
  const described = inputs.map(
    ({ nodeTitle, nodeInput, type, value }) =>
      [`${nodeTitle}.${nodeInput}`, MEDIA_INPUTS.has(type) ? describeMedia(value) : describeValue(value)] as const,
  )
  return {
    attributes: withoutAbsent({
      'zmbx.preset': preset,
      'zmbx.variant': variant,
      'zmbx.mode': mode,
      'zmbx.media_type': mediaType,
      'zmbx.batch_size': batchSize,
      'zmbx.keep_models_loaded': keepModelsLoaded,
      'zmbx.seed': seed,
      'zmbx.steps': steps,
      'zmbx.width': width,
      'zmbx.height': height,
      'zmbx.resolution': resolution,
      'zmbx.models': models.join(', ') || undefined,
      'zmbx.source_image': hasSourceImage,
    }),
    input: withoutAbsent({
      preset,
      variant,
      mode,
      mediaType,
      prompt: prompt === undefined ? undefined : cap(prompt, LONGEST_PROMPT),
      negativePrompt: negativePrompt === undefined ? undefined : cap(negativePrompt, LONGEST_PROMPT),
      seed,
      steps,
      width,
      height,
      resolution,
      batchSize,
      keepModelsLoaded,
      sourceImage: hasSourceImage,
      inputs: described.length > 0 ? Object.fromEntries(described) : undefined,
    }),
  }
}

function describeValue(value: unknown): unknown {
  if (typeof value !== 'string') return value
  return value.startsWith('data:') ? describeMedia(value) : cap(value, LONGEST_VALUE)
}

/** An address stays as it is; a picture inside the value becomes, for instance, "<image/png, 293 KB>". */
function describeMedia(value: unknown): string {
  if (typeof value !== 'string' || value === '') return '<none>'
  if (!value.startsWith('data:')) return cap(value, LONGEST_VALUE)
  const comma = value.indexOf(',')
  const [kind] = value.slice('data:'.length, Math.max(comma, 0)).split(';', 1)
  return `<${kind || 'binary'}, ${describeSize(value.slice(comma + 1))}>`
}

function describeSize(base64: string): string {
  const padding = base64.endsWith('==') ? 2 : base64.endsWith('=') ? 1 : 0
  const bytes = Math.max(0, Math.floor((base64.length * 3) / 4) - padding)
  if (bytes >= KIB * KIB) return `${(bytes / KIB / KIB).toFixed(1)} MB`
  return bytes >= KIB ? `${Math.round(bytes / KIB)} KB` : `${bytes} B`
}

function cap(text: string, limit: number): string {
  return text.length <= limit ? text : `${text.slice(0, limit)}… [${text.length} chars]`
}

function withoutAbsent<Value>(record: Record<string, Value>): Record<string, Value> {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined))
}
