/**
 * The panel's side of a media run: starts and stops it, and shows what the main process reports of it. The panel follows its
 * own runs and those that the main process marks as the panel's; what a chat's or an agent's tools make never moves it. Part of
 * the image panel's store.
 */
import { ref } from 'vue'
import { isImage } from '../../../common/lib/media/mediaItems.ts'
import type { ArtifactRunSnapshot, KernelEvent, KernelEventOf } from '../../../common/types/kernel.ts'
import type { ArtifactPhase } from '../../../common/types/lifecycle.ts'
import type { ArtifactRunMode, ArtifactRunResult, GenerateState, MediaItem } from '../../../common/types/media.ts'
import { say } from '../../lib/codedTexts.ts'
import { connectKernelEventStream } from '../../lib/kernel/kernelEventStream.ts'
import { makeSmallPicture } from '../../lib/media/makeSmallPicture.ts'
import { t } from '../../lib/texts.ts'
import { useBackendServices } from '../backendServices.ts'
import { turnQueuedLabel } from '../chat/queueActivities.ts'
import { useErrors } from '../errors.ts'
import { usePresets } from '../presets.ts'
import { useUIStore } from '../ui.ts'
import type { setUpGallery } from './gallery.ts'
import type { setUpPanelSettings } from './panelSettings.ts'
import type { ArtifactRequest, RunArtifact } from './runArtifact.ts'

const KINDS = { imageGen: 'create-image', imageEdit: 'edit-image', video: 'create-video' } as const

const STATES: Partial<Record<ArtifactPhase, GenerateState>> = {
  'preparing-backend': 'start_backend',
  'installing-components': 'install_workflow_components',
  'waiting-for-comfyui': 'wait_for_comfyui',
  'loading-components': 'load_workflow_components',
  'loading-model': 'load_model',
  running: 'generating',
}

interface PanelRunNeighbours {
  gallery: ReturnType<typeof setUpGallery>
  settings: ReturnType<typeof setUpPanelSettings>
  runArtifact: RunArtifact
  /** Masks and composites that are still on their way to disk. */
  whenEditsStored(): Promise<void>
}

export function setUpPanelRuns({ gallery, settings, runArtifact, whenEditsStored }: PanelRunNeighbours) {
  const processing = ref(false)
  const stopping = ref(false)
  const queuedLabel = ref<string | null>(null)
  const currentState = ref<GenerateState>('no_start')
  const stepText = ref('')
  /** Of the step that runs, from 0 to 1; absent while nobody knows. */
  const progress = ref<number>()
  const lastError = ref<string | null>(null)
  const generationParentActivityId = ref<string | null>(null)
  const tracked = new Set<string>()
  let ownRun: AbortController | null = null

  async function generate(mode: ArtifactRunMode = 'imageGen'): Promise<ArtifactRunResult | undefined> {
    const preset = settings.members.activePreset.value
    if (!preset) {
      useErrors().report(new Error('No active ComfyUI preset'), {
        category: 'validation',
        code: 'generation/no-preset',
        userMessage: t('MEDIA_NO_PRESET'),
      })
      return undefined
    }
    lastError.value = null
    const { generatedImages, prompt, negativePrompt, seed, width, height, inferenceSteps, batchSize } = {
      ...gallery.members,
      ...settings.members,
    }
    generatedImages.value = generatedImages.value.filter(({ state }) => state === 'done')
    if (batchSize.value > 1) useUIStore().openHistory()
    const variant = usePresets().activeVariantName[preset.name]
    // What is set from here on is for the next run.
    const request: ArtifactRequest = {
      kind: KINDS[mode],
      workflow: preset.name,
      ...(variant && { variant }),
      mode,
      prompt: prompt.value,
      negativePrompt: negativePrompt.value,
      params: {
        seed: seed.value,
        width: width.value,
        height: height.value,
        inferenceSteps: inferenceSteps.value,
        batchSize: batchSize.value,
      },
    }
    const run = new AbortController()
    ownRun = run
    // At once: what follows may take a while.
    processing.value = true
    currentState.value = 'start_backend'
    stepText.value = t('COM_GENERATING')
    progress.value = undefined
    try {
      const services = useBackendServices()
      await services.resetLastUsedInferenceBackend('comfyui-backend')
      services.updateLastUsedBackend('comfyui-backend')
      await whenEditsStored()
      return await runArtifact(request, { abortSignal: run.signal })
    } finally {
      if (ownRun === run) {
        ownRun = null
        processing.value = false
        queuedLabel.value = null
      }
    }
  }

  /** Only the panel's runs: a cancel without an id would end whatever runs, such as an agent's. */
  async function stopGeneration(): Promise<void> {
    stopping.value = true
    // What a phone has asked for goes on.
    if (ownRun) ownRun.abort()
    else await Promise.allSettled([...tracked].map((runId) => hostApi.artifact.cancel(runId)))
    cancelGeneration()
  }

  function settle(state: GenerateState): void {
    currentState.value = state
    processing.value = false
    stopping.value = false
    queuedLabel.value = null
    progress.value = undefined
  }

  function failGeneration(message: string): void {
    lastError.value = message
    gallery.settleItems('failed')
    showFailed()
    settle('error')
  }

  /** Generating drops earlier failures, so it is this run's. */
  function showFailed(): void {
    const failed = gallery.members.generatedImages.value.findLast(({ state }) => state === 'failed')
    if (failed) show(failed)
  }

  /** Also for who has gone elsewhere, and comes back to it. */
  function show({ id, mode }: MediaItem): void {
    gallery.selections[mode].value = id
  }

  function cancelGeneration(): void {
    gallery.settleItems('stopped')
    settle('no_start')
  }

  /** A run that never got to the main process: only its own placeholders fail. */
  function failRun(runId: string, itemIds: readonly string[], message: string): void {
    tracked.delete(runId)
    lastError.value = message
    gallery.settleItems('failed', ({ id }) => itemIds.includes(id))
    showFailed()
    settle('error')
  }

  /* What the main process reports */

  function isAdopted({ runId, owner }: Pick<KernelEventOf<'artifact-phase'>, 'runId' | 'owner'>): boolean {
    if (owner?.kind === 'panel') tracked.add(runId)
    return tracked.has(runId)
  }

  function showPhase(
    runId: string,
    { phase, progress: step, error, coded }: Pick<ArtifactRunSnapshot, 'phase' | 'progress' | 'error' | 'coded'>,
  ): void {
    if (phase !== 'queued') queuedLabel.value = null
    if (phase === 'completed' || phase === 'failed' || phase === 'cancelled') {
      tracked.delete(runId)
      if (phase === 'failed') failGeneration(say(coded, error || t('COM_GENERATE_FAILED')))
      else if (phase === 'cancelled') cancelGeneration()
      else {
        settle('image_out')
        stepText.value = ''
      }
      return
    }
    processing.value = true
    currentState.value = STATES[phase] ?? currentState.value
    // Each picture of a batch begins with the second: the steps of the one before it are over.
    if (phase === 'preparing-backend' || phase === 'loading-components') stepText.value = ''
    if (phase !== 'running') progress.value = undefined
    else if (step) {
      stepText.value = `${t('COM_GENERATING')} ${step.current}/${step.max}`
      progress.value = step.max > 0 ? step.current / step.max : undefined
    }
  }

  function apply(event: KernelEvent): void {
    if (event.type === 'artifact-phase') {
      if (isAdopted(event)) showPhase(event.runId, event)
    } else if (event.type === 'artifact-item') {
      // A finished picture of a chat belongs into the gallery, too.
      const isChatsResult = event.origin === 'renderer' && event.item.state === 'done'
      const isOwn = isAdopted(event)
      if (!isOwn && !isChatsResult) return
      const before = gallery.members.generatedImages.value.find(({ id }) => id === event.item.id)
      gallery.members.updateImage(event.item)
      const hasBegun = event.item.state !== 'queued' && event.item.state !== 'stopped'
      if (isOwn && before?.state === 'queued' && hasBegun) show(event.item)
      // Its place in the history has it at once, and nobody has to read the large one for it later.
      if (isImage(event.item) && event.item.state === 'done') void makeSmallPicture(event.item.imageUrl)
    } else if (event.type === 'queue-event' && event.kind === 'artifact' && tracked.has(event.runKey)) {
      queuedLabel.value = event.position === undefined ? null : turnQueuedLabel(event.position, event.holder)
    }
  }

  function adoptRunning(run: ArtifactRunSnapshot | null): void {
    if (run?.owner?.kind !== 'panel') return
    tracked.add(run.runId)
    showPhase(run.runId, run)
    for (const item of run.items) gallery.members.updateImage(item)
    gallery.selections[run.mode].value ??= run.items.findLast(({ state }) => state !== 'queued')?.id ?? null
  }

  function connect(): void {
    connectKernelEventStream(apply, ({ state }) => adoptRunning(state.activeArtifactRun)).ready.catch(
      (error: unknown) => console.warn('artifact run snapshot unavailable; waiting on stream events instead', error),
    )
  }

  return {
    connect,
    members: {
      processing,
      stopping,
      queuedLabel,
      currentState,
      stepText,
      progress,
      lastError,
      generationParentActivityId,
      generate,
      stopGeneration,
      failGeneration,
      cancelGeneration,
      failRun,
      trackArtifactRun: (runId: string) => void tracked.add(runId),
      untrackArtifactRun: (runId: string) => void tracked.delete(runId),
    },
  }
}
