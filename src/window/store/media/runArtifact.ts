/**
 * The window's one way to have media made from a preset. Everything that decides the result is resolved here, where the
 * presets and the saved inputs live, and nothing that the user has selected is touched. The run's slots stand in the
 * gallery at once; whatever happens to them then, the main process tells.
 */
import { cloneForIpc } from '../../../common/lib/cloneForIpc.ts'
import { PLACEHOLDER_IMAGE_URL } from '../../../common/lib/media/mediaItems.ts'
import { OPTIONAL_MODEL_NONE } from '../../../common/lib/media/workflow/models.ts'
import { comfyInputsOf } from '../../../common/lib/presets/comfyInputs.ts'
import { getFirstVariantName } from '../../../common/lib/presets/firstVariant.ts'
import type {
  ArtifactRunMode,
  ArtifactRunParams,
  ArtifactRunRequest,
  ArtifactRunResult,
  ComfyDynamicInputWithCurrent,
  GenerationSettings,
  MediaItem,
} from '../../../common/types/media.ts'
import type { ComfyInput, ComfyUiPreset, Setting } from '../../../common/types/preset.ts'
import { imageUrlToDataUri } from '../../lib/images/images.ts'
import { presetSettingsKey } from '../../lib/media/settingsKey.ts'
import { presetToMode } from '../../lib/presets/modes.ts'
import { usePresets } from '../presets.ts'
import { useDeveloperSettings } from '../settings/developerSettings.ts'

type ArtifactKind = 'create-image' | 'edit-image' | 'create-video' | 'create-3d'

export interface ArtifactRequest {
  /** What the caller asks for; the preset decides what is made. */
  kind: ArtifactKind
  /** The preset's name. */
  workflow: string
  variant?: string
  prompt?: string
  negativePrompt?: string
  /** The picture to edit: a data URI, a `zmbx-media` URL or another address. */
  source?: string
  /** The gallery that the items land in; absent: the preset's own. */
  mode?: ArtifactRunMode
  params?: Partial<Omit<ArtifactRunParams, 'prompt' | 'negativePrompt'>>
}

interface ArtifactRunContext {
  /** For who may ask for the run again, after the page was loaded anew. */
  runId?: string
  /** The page before this one has begun it: its slots are the main process's to tell. */
  isResumed?: boolean
  /** The activity under which the phases show; absent for a run of the panel. */
  parentActivityId?: string
  abortSignal?: AbortSignal
  /** `queue`: behind the media run that is active, as media nested in a turn. */
  queueMode?: 'turn' | 'queue'
  conversationKey?: string
}

/** What a run uses of the image panels' store. */
export interface RunPanels {
  comfyInputsPerPreset: Record<string, Record<string, unknown> | undefined>
  safetyCheck: boolean
  showPreview: boolean
  lastError: string | null
  generationParentActivityId: string | null
  generatedImages: readonly MediaItem[]
  updateImage(item: MediaItem): void
  removeItems(ids: string[]): void
  trackArtifactRun(runId: string): void
  untrackArtifactRun(runId: string): void
  /** The run never got through: only its own items fail, and the panel shows why. */
  failRun(runId: string, itemIds: string[], message: string): void
}

export type RunArtifact = (request: ArtifactRequest, context?: ArtifactRunContext) => Promise<ArtifactRunResult>

const SEEDS = 1_000_000
const PICTURE_TYPES: readonly string[] = ['image', 'inpaintMask', 'outpaintCanvas']

export function artifactKindForMedia(mediaType: ComfyUiPreset['mediaType'], hasSource: boolean): ArtifactKind {
  if (mediaType === 'video') return 'create-video'
  if (mediaType === 'model3d') return 'create-3d'
  return hasSource ? 'edit-image' : 'create-image'
}

/** The run settles with its result, whatever it is; it never rejects. */
export function createRunArtifact(panels: () => RunPanels): RunArtifact {
  return async function runArtifact(request, context = {}) {
    const { workflow, source } = request
    const { runId = crypto.randomUUID(), isResumed, abortSignal, parentActivityId } = context
    const resolved = resolvePreset(request)
    if (!resolved) return failure(`Unknown workflow "${workflow}"`)
    const { preset, variant } = resolved
    const panel = panels()
    const params = resolveParams(request, preset)
    const inputs = resolveInputs(preset, panel.comfyInputsPerPreset[presetSettingsKey(preset.name, variant)])
    const items = createItems(request, preset, { params, inputs, variant, panel })
    if (source !== undefined) {
      const slot = inputs.find(takesSource)
      if (!slot) return failure('No suitable image input found in the preset')
      try {
        slot.current = await imageUrlToDataUri(source)
      } catch (error) {
        return failure(`Failed to convert source image: ${messageOf(error, 'Unknown error')}`)
      }
    }
    if (abortSignal?.aborted) return { state: 'cancelled', items: [] }

    if (!isResumed) for (const item of items) panel.updateImage(item)
    panel.lastError = null
    panel.generationParentActivityId = parentActivityId ?? null
    const itemIds = items.map(({ id }) => id)
    panel.trackArtifactRun(runId)
    const cancel = () => void hostApi.artifact.cancel(runId)
    abortSignal?.addEventListener('abort', cancel, { once: true })
    try {
      const run: ArtifactRunRequest = cloneForIpc({
        runId,
        mode: modeOf(request, preset),
        preset,
        params,
        inputs,
        items,
        source,
        variant,
        origin: 'renderer',
        // The main process asks for missing models when the run has its place in the queue.
        modelsConsented: false,
        showPreview: panel.showPreview,
        safetyCheck: panel.safetyCheck,
        keepModelsLoaded: useDeveloperSettings().keepModelsLoaded,
        conversationKey: context.conversationKey,
        activityId: parentActivityId,
      })
      const result = await hostApi.artifact.run(run, context.queueMode === 'queue' ? { queue: 'queue' } : undefined)
      if (result.state === 'failed' && result.items.length === 0) {
        // A run that was refused tells nothing more, and its slots would stay for ever.
        const waiting = panel.generatedImages.filter(({ id, state }) => itemIds.includes(id) && state === 'queued')
        if (waiting.length > 0) panel.removeItems(waiting.map(({ id }) => id))
        panel.untrackArtifactRun(runId)
      }
      return result
    } catch (error) {
      const message = messageOf(error, 'Generation failed')
      panel.failRun(runId, itemIds, message)
      panel.untrackArtifactRun(runId)
      return failure(message)
    } finally {
      abortSignal?.removeEventListener('abort', cancel)
    }
  }
}

/** The asked variant, else the one that the user chose last, as far as the preset has it; else its first. */
function resolvePreset({ workflow, variant: asked }: ArtifactRequest) {
  const presets = usePresets()
  const base = presets.presets.find(
    (preset): preset is ComfyUiPreset => preset.name === workflow && preset.type === 'comfy',
  )
  if (!base) return undefined
  const wanted = asked ?? presets.activeVariantName[workflow]
  const variant = base.variants?.some(({ name }) => name === wanted) ? wanted! : getFirstVariantName(base)
  const preset = variant === undefined ? base : presets.resolvePresetVariant(workflow, variant)
  return preset?.type === 'comfy' ? { preset, variant } : undefined
}

function modeOf({ mode }: ArtifactRequest, preset: ComfyUiPreset): ArtifactRunMode {
  const own = presetToMode(preset)
  return mode ?? (own === 'imageEdit' || own === 'video' ? own : 'imageGen')
}

function resolveParams({ params = {}, ...request }: ArtifactRequest, preset: ComfyUiPreset): ArtifactRunParams {
  const standard = (name: Setting['settingName']) =>
    preset.settings.find(({ settingName }) => settingName === name)?.defaultValue
  const number = (name: 'seed' | 'inferenceSteps' | 'batchSize', otherwise: number) =>
    Number(params[name] ?? standard(name) ?? otherwise)
  const text = (name: 'prompt' | 'negativePrompt', otherwise: string) =>
    String(request[name] ?? standard(name) ?? otherwise)
  const resolution = standard('resolution')
  const [width, height] = typeof resolution === 'string' ? resolution.split('x').map(Number) : []
  const makesImages = (preset.mediaType ?? 'image') === 'image'
  return {
    prompt: text('prompt', ''),
    negativePrompt: text('negativePrompt', 'nsfw'),
    seed: number('seed', -1),
    inferenceSteps: number('inferenceSteps', 6),
    width: params.width ?? (width || 512),
    height: params.height ?? (height || 512),
    batchSize: makesImages ? number('batchSize', 1) : 1,
  }
}

function resolveInputs(
  preset: ComfyUiPreset,
  saved: Record<string, unknown> | undefined,
): ComfyDynamicInputWithCurrent[] {
  return comfyInputsOf(preset).map((input) => {
    const value = (saved?.[`${input.nodeTitle}.${input.nodeInput}`] ?? input.defaultValue) as ComfyInput['defaultValue']
    const isNone = input.type === 'model' && input.optional === true && !value
    return { ...input, current: isNone ? OPTIONAL_MODEL_NONE : value }
  })
}

/** What a preset brings along isn't replaced; what the user saved there is, for this run. */
function takesSource({ type, displayed, modifiable, defaultValue }: ComfyInput): boolean {
  return PICTURE_TYPES.includes(type) && displayed && modifiable && !defaultValue
}

interface ItemContext {
  params: ArtifactRunParams
  inputs: ComfyDynamicInputWithCurrent[]
  variant: string | undefined
  panel: RunPanels
}

function createItems(
  request: ArtifactRequest,
  preset: ComfyUiPreset,
  { params, inputs, variant, panel }: ItemContext,
): MediaItem[] {
  const firstSeed = params.seed === -1 ? Math.floor(Math.random() * SEEDS) : params.seed
  const settings = shownSettings(preset, params, panel)
  return Array.from({ length: params.batchSize }, (_, index) => ({
    id: crypto.randomUUID(),
    mode: modeOf(request, preset),
    sourceImageUrl: request.source,
    state: 'queued',
    type: 'image',
    imageUrl: PLACEHOLDER_IMAGE_URL,
    settings: { ...settings, preset: preset.name, variant, device: 0, seed: firstSeed + index },
    dynamicSettings: inputs.map((input) => ({ ...input })),
  }))
}

/** Of the standard settings those that the preset has something to do with. */
function shownSettings(preset: ComfyUiPreset, params: ArtifactRunParams, panel: RunPanels): GenerationSettings {
  const { safetyCheck, showPreview } = panel
  const all = { ...params, resolution: `${params.width}x${params.height}`, safetyCheck, showPreview }
  const known = new Set<unknown>(
    preset.settings
      .filter(({ displayed, modifiable }) => displayed || modifiable)
      .map(({ settingName }) => settingName),
  )
  return Object.fromEntries(Object.entries(all).filter(([name]) => known.has(name)))
}

function failure(error: string): ArtifactRunResult {
  return { state: 'failed', items: [], error }
}

function messageOf(error: unknown, otherwise: string): string {
  return error instanceof Error && error.message ? error.message : otherwise
}
