/**
 * Pictures, videos and 3D models that a model asks for with a tool call. Its arguments are as it wrote them: what has the
 * wrong type counts as absent, and what it left out is filled in.
 */
import { randomUUID } from 'node:crypto'
import { GENERATION_CANCELLED } from '../../../common/lib/media/generationCancelled.ts'
import { is3D, isVideo, MOST_ITEMS } from '../../../common/lib/media/mediaItems.ts'
import {
  DEFAULT_RESOLUTION_CONFIG,
  findClosestResolutionInConfig,
  getResolutionForConfig,
  getResolutionsFromConfig,
} from '../../../common/lib/media/resolutions.ts'
import { OPTIONAL_MODEL_NONE } from '../../../common/lib/media/workflow/models.ts'
import { presetToRun } from '../../../common/lib/presets/applyVariant.ts'
import { comfyInputsOf } from '../../../common/lib/presets/comfyInputs.ts'
import type { ArtifactRunOrigin } from '../../../common/types/kernel.ts'
import type { ArtifactRunOwner } from '../../../common/types/lifecycle.ts'
import type {
  ArtifactRunOptions,
  ArtifactRunPayload,
  ArtifactRunResult,
  MediaItem,
} from '../../../common/types/media.ts'
import type { ComfyToolOutput, ToolMediaEntry } from '../../../common/types/message.ts'
import type { ComfyInput, ComfyUiPreset, ResolutionConfig } from '../../../common/types/preset.ts'
import { drawnSeed } from '../run/items.ts'
import type { OfferedPreset } from '../sharedUseRuns.ts'
import { wantsPicture, type ArtifactRunInput } from '../workflow/rewriteWorkflow.ts'

export interface InProcessComfyRequest {
  /**
   * An `edit` makes one item, ignores the size that was asked for and carries `source`; with
   * `create` a given `source` is not used.
   */
  kind: 'create' | 'edit'
  /** As the model wrote them; `defaultWorkflow` comes from the tool. */
  args: Record<string, unknown>
  /** The picture to edit, as a data URI. */
  source?: string
  /** `renderer` items join the gallery. */
  origin: ArtifactRunOrigin
  owner?: ArtifactRunOwner
  /** The turn that the call belongs to; without it the run would wait for that turn. */
  conversationKey?: string
  /** Says that the run waits for others. */
  activityId?: string
  keepModelsLoaded?: boolean
  /**
   * Aborted before the submission, nothing is submitted; aborted during it, the run is cancelled
   * by its id.
   */
  signal?: AbortSignal
}

/**
 * `cancelArtifactRun` returns nothing: how a cancelled run ended is told by the promise of
 * `submitArtifactRun`.
 */
export interface MediaToolDeps {
  offeredPreset: OfferedPreset
  submitArtifactRun(run: ArtifactRunPayload, options: ArtifactRunOptions): Promise<ArtifactRunResult>
  cancelArtifactRun(runId: string): void
}

/**
 * Binds the tool to its dependencies. A missing workflow, an unknown one and an abort come back as
 * outputs with `success: false`; a rejected submission is not caught here and reaches the caller.
 */
export function createMediaTool({ offeredPreset, submitArtifactRun, cancelArtifactRun }: MediaToolDeps) {
  return async function runInProcessComfyTool(request: InProcessComfyRequest): Promise<ComfyToolOutput> {
    const { args, signal } = request
    const name = textOf(args.workflow) ?? textOf(args.defaultWorkflow)
    if (name === undefined) return failure('No workflow requested and none configured as default.')
    const offered = await offeredPreset(name)
    if (!offered) return failure(`Workflow "${name}" is not available.`)
    // Checked after the lookup, since the signal may have been aborted meanwhile, and a listener
    // added to an aborted signal is never called. Nothing is awaited between here and adding the
    // listener, so no abort slips through.
    if (signal?.aborted) return failure(GENERATION_CANCELLED)

    const run = payloadFor(request, offered)
    const cancel = () => cancelArtifactRun(run.runId)
    signal?.addEventListener('abort', cancel, { once: true })
    try {
      // Also after a cancellation the tool waits for the run's own result, which may hold items
      // that were finished before.
      return outputOf(await submitArtifactRun(run, { queue: 'queue' }))
    } finally {
      // The signal can outlive this call; a listener left on it would later cancel a run that has
      // ended.
      signal?.removeEventListener('abort', cancel)
    }
  }
}

function payloadFor(request: InProcessComfyRequest, offered: ComfyUiPreset): ArtifactRunPayload {
  const { kind, args, source, origin, owner, conversationKey, activityId, keepModelsLoaded } = request
  const isEdit = kind === 'edit'
  // The variant is chosen first and applied to the preset, so that size and inputs below come from
  // the preset as it will run.
  const variant = variantFor(offered, args.variant)
  const preset = presetToRun(offered, variant)
  const size = isEdit ? undefined : sizeFor(preset.resolutionConfig ?? DEFAULT_RESOLUTION_CONFIG, args)
  return {
    runId: randomUUID(),
    mode: isEdit ? 'imageEdit' : 'imageGen',
    preset,
    params: {
      prompt: typeof args.prompt === 'string' ? args.prompt : '',
      negativePrompt: typeof args.negativePrompt === 'string' ? args.negativePrompt : 'nsfw',
      // Drawn here, for the run's trace to tell it.
      seed: drawnSeed(numberOf(args.seed) ?? -1),
      inferenceSteps: numberOf(args.inferenceSteps) ?? 6,
      width: size?.width ?? 512,
      height: size?.height ?? 512,
      batchSize: isEdit ? 1 : Math.min(MOST_ITEMS, Math.max(1, Math.floor(numberOf(args.batchSize) ?? 1))),
    },
    inputs: inputsFor(preset, isEdit ? source : undefined),
    ...(isEdit && { source }),
    keepModelsLoaded,
    variant,
    origin,
    owner,
    conversationKey,
    activityId,
  }
}

/** A model seldom asks for one, and a quick answer serves a conversation best. */
function variantFor({ variants = [] }: ComfyUiPreset, asked: unknown): string | undefined {
  // An exact name wins, then the first name with "fast" in any case, then the first variant.
  // Without variants the result is undefined.
  const variant =
    variants.find(({ name }) => name === asked) ?? variants.find(({ name }) => /fast/i.test(name)) ?? variants[0]
  return variant?.name
}

interface Size {
  width: number
  height: number
}

/**
 * Ratio and megapixels come before `resolution`, which is read only when both are absent. A ratio
 * without sizes therefore gives undefined, even if a resolution was given too, and the caller
 * falls back to 512 x 512.
 */
function sizeFor(config: ResolutionConfig, args: Record<string, unknown>): Size | undefined {
  const [aspectRatio, megapixels] = [textOf(args.aspectRatio), textOf(args.megapixels)]
  // One of the two is enough: megapixels alone mean a square, a ratio alone takes the usual tier.
  if (aspectRatio ?? megapixels) return sizeByRatio(config, aspectRatio ?? '1/1', megapixels ?? usualTier(config))
  const [width, height] = (textOf(args.resolution) ?? '').split('x').map(Number)
  // "1000x1000" becomes the closest size of the config, or stays as it is when the config has
  // none. "1000" lacks a height and "large" gives NaN, so both end as undefined.
  return width && height ? (findClosestResolutionInConfig(config, width, height) ?? { width, height }) : undefined
}

/**
 * Takes the exact size, or else the one of the same ratio whose megapixels are nearest; the ratio
 * is never traded for a better tier.
 */
function sizeByRatio(config: ResolutionConfig, aspectRatio: string, megapixels: string): Size | undefined {
  const exact = getResolutionForConfig(config, megapixels, aspectRatio)
  if (exact) return exact
  const distance = (size: { megapixels: string }) => Math.abs(Number(size.megapixels) - Number(megapixels))
  const [first, ...rest] = getResolutionsFromConfig(config).filter((size) => size.aspectRatio === aspectRatio)
  // On a tie the earlier size stays. Megapixels that aren't a number make each distance NaN, so no
  // comparison holds and the first size is kept. Without sizes of that ratio `first` is undefined,
  // and so is the result.
  return rest.reduce((nearest, size) => (nearest && distance(size) < distance(nearest) ? size : nearest), first)
}

function usualTier({ megapixels }: ResolutionConfig): string {
  const labels = megapixels.map(({ label }) => label)
  // Without "1.0" the middle label is taken, the upper one of an even count: of four labels, the
  // third. An empty list gives "0.5".
  return labels.includes('1.0') ? '1.0' : (labels[Math.floor(labels.length / 2)] ?? '0.5')
}

function inputsFor(preset: ComfyUiPreset, source: string | undefined): ArtifactRunInput[] {
  const inputs = comfyInputsOf(preset).map((input): ArtifactRunInput => ({ ...input, current: valueOf(input) }))
  // `optional` is overridden so that an optional picture input can take the source, too. It must
  // still be displayed, modifiable and without a default. With no such input the source travels
  // only in the payload's own `source`.
  const slot = inputs.find((input) => wantsPicture({ ...input, optional: false }))
  // Writes to the copy made above, so the preset keeps its inputs.
  if (source !== undefined && slot) slot.current = source
  return inputs
}

function valueOf({ type, optional, defaultValue }: ComfyInput): unknown {
  // An optional model without a default gets the marker that the workflow rewriting knows as "no
  // model"; other inputs without a default stay undefined.
  return type === 'model' && optional && !defaultValue ? OPTIONAL_MODEL_NONE : defaultValue
}

function outputOf({ state, items, error }: ArtifactRunResult): ComfyToolOutput {
  const images = items.map(entryOf)
  // Only a completed run lacks `success: false`. The other ends still hand over the items they
  // have.
  if (state === 'completed') return { images }
  if (state === 'cancelled') return failure(GENERATION_CANCELLED, images)
  return failure(`ComfyUI generation failed: ${error ?? 'unknown error'}`, images)
}

function entryOf(item: MediaItem): ToolMediaEntry {
  const entry = { id: item.id, mode: 'imageGen', settings: item.settings }
  if (isVideo(item)) return { ...entry, type: 'video', videoUrl: item.videoUrl }
  if (is3D(item)) return { ...entry, type: 'model3d', model3dUrl: item.model3dUrl }
  return { ...entry, type: 'image', imageUrl: item.imageUrl }
}

function failure(message: string, images: ToolMediaEntry[] = []): ComfyToolOutput {
  return { success: false, message, images }
}

/**
 * An empty string counts as absent, so an empty `workflow` gives way to the default one.
 */
function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined
}

/**
 * Numbers written as text count as absent, as do NaN and the infinities, which would pass a plain
 * `typeof` check.
 */
function numberOf(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}
