/**
 * Media runs: pictures, videos and 3D models that ComfyUI makes from a preset. The orchestrator decides when a run has the
 * GPU; everything from there to the finished files is here.
 */
import { extractMessage } from '../../common/lib/appErrors.ts'
import { codedTextOf, told } from '../../common/lib/codedTexts.ts'
import type { ArtifactMissingModel, MediaRequestResults } from '../../common/types/asks.ts'
import type { ArtifactRunPayload } from '../../common/types/media.ts'
import type { RunModelsOptions, RunModelsOutcome } from '../kernel/orchestrator/artifactRuns.ts'
import type { Questions } from '../kernel/window/questions.ts'
import { realClock } from './clock.ts'
import { createComfyClient } from './comfy/comfyClient.ts'
import { openComfySocket } from './comfy/comfySocket.ts'
import { artifactRunTag, type RunReports } from './run/activeRun.ts'
import type { DriveDeps } from './run/drivePass.ts'
import { createRunner } from './run/runner.ts'
import { createMediaTool, type MediaToolDeps } from './tools/mediaTool.ts'
import { validateRequiredImageInputs } from './workflow/rewriteWorkflow.ts'

/** How ComfyUI is reached, and the time; tests bring their own. */
type ComfyMeans = 'client' | 'openSocket' | 'clock'
/** Programs of partners that make the pictures of some workflows. */
type ImageServers = 'ensureKsrvImageReady' | 'ensureSdCppImageReady'

export interface ArtifactDeps extends Omit<DriveDeps, ComfyMeans | ImageServers>, Partial<Pick<DriveDeps, ComfyMeans>> {
  orchestrator: Pick<MediaToolDeps, 'submitArtifactRun' | 'cancelArtifactRun'>
  backends: Pick<DriveDeps, ImageServers>
  reports: RunReports
  questions: Pick<Questions, 'ask'>
  /** Settles when the models are there; fails when the user says no. */
  requestDownloadConsent(
    models: ArtifactMissingModel[],
    options: { conversationKey: string | null; signal: AbortSignal },
  ): Promise<void>
}

export type Artifact = ReturnType<typeof createArtifact>

const SOURCE = 'host-backend'
/** What the chat model waits for at most while ComfyUI ends the step that it works on. */
const STEP_ENDS_MS = 2000
/** And until ComfyUI has taken in that it shall free its memory: one that hangs must not keep every chat waiting. */
const FREES_MS = 5000

export function createArtifact(deps: ArtifactDeps) {
  const { log, comfyService, requestDownloadConsent } = deps
  const runningService = () => {
    const service = comfyService()
    return service?.currentStatus === 'running' ? service : undefined
  }
  const {
    clock = realClock,
    openSocket = openComfySocket,
    client = createComfyClient({
      baseUrl: () => runningService()?.baseUrl,
      token: () => comfyService()?.getLoopbackAuthToken() ?? '',
    }),
  } = deps
  const runner = createRunner({ ...deps, ...deps.backends, client, openSocket, clock })

  /** Whether the models of a run are there, after the user was asked for those that are not. */
  async function prepareRunModels(
    { preset: { requiredModels = [] }, inputs }: ArtifactRunPayload,
    { beforeAsking, conversationKey, signal }: RunModelsOptions,
  ): Promise<RunModelsOutcome> {
    const lacking = validateRequiredImageInputs(inputs)
    if (lacking.length > 0) {
      // Before it takes anything: the chat's model would make room, and the user fetch gigabytes, for nothing.
      const { userMessage, coded } = told('media/inputs-missing', { names: lacking.join(', ') })
      return { state: 'failed', error: userMessage, coded }
    }
    if (requiredModels.length === 0) return { state: 'ready' }
    let missing: ArtifactMissingModel[]
    try {
      const answer = await deps.questions.ask(
        'artifact:request',
        { kind: 'artifact-check-models', requiredModels },
        { signal },
      )
      missing = (answer as MediaRequestResults['artifact-check-models']).models
    } catch (error) {
      if (signal.aborted) return { state: 'declined' }
      const reason = codedTextOf(error) ?? extractMessage(error)
      const { userMessage, coded } = told('media/models-unavailable', { reason })
      return { state: 'failed', error: userMessage, coded }
    }
    if (missing.length === 0) return { state: 'ready' }
    beforeAsking()
    try {
      await requestDownloadConsent(missing, { conversationKey, signal })
      return { state: 'ready' }
    } catch (error) {
      log.info(`Model consent request failed: ${extractMessage(error)}`, SOURCE)
      return { state: 'declined' }
    }
  }

  async function atMost(ms: number, work: Promise<unknown>) {
    const isOver = new AbortController()
    const late = clock.sleep(ms, isOver.signal).catch(() => {})
    await Promise.race([work, late]).finally(() => isOver.abort())
  }

  return {
    ...runner,
    artifactRunTag,
    prepareRunModels,
    runMediaTool: createMediaTool({ ...deps.orchestrator, offeredPreset: deps.offeredPreset }),

    /** Gives the GPU back to the chat models. */
    async freeComfyMemory(): Promise<void> {
      const service = comfyService()
      // It has its memory until it has ended; this waits for the same end.
      if (service?.currentStatus === 'stopping') await service.stop()
      if (!runningService()) return
      await atMost(STEP_ENDS_MS, runner.gpuFree())
      await atMost(FREES_MS, client.freeMemoryAndUnloadModels())
    },
  }
}
