/**
 * Takes a run from its start to the moment at which all its prompts are with ComfyUI. Each step may take minutes, and the
 * run may be over meanwhile: whatever a step has begun is finished, and the next one isn't begun.
 */
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { failure } from '../../../common/lib/codedTexts.ts'
import { buildDummyGlb } from '../../../common/lib/media/dummies/dummyGlb.ts'
import { GLB_FIXTURE, VIEW_FIXTURE } from '../../../common/lib/media/dummies/dummyPresets.ts'
import { DUMMY_PRESETS } from '../../../common/lib/media/dummies/names.ts'
import {
  SDCPP_IMAGE_NODE_PACKAGE,
  workflowUsesKsrvImage,
  workflowUsesSdCppImage,
} from '../../../common/lib/media/workflow/imageServers.ts'
import { findKeysByClassType } from '../../../common/lib/media/workflow/nodes.ts'
import type { SharedUseContentPolicy } from '../../../common/lib/sharedUse/contentPolicy.ts'
import type { Backends } from '../../adapters/backends/backends.ts'
import type { Log } from '../../observability/log.ts'
import type { Clock } from '../clock.ts'
import type { ComfyClient } from '../comfy/comfyClient.ts'
import type { openComfySocket } from '../comfy/comfySocket.ts'
import { enforceSharedUseOnRun, lockSafetyStrength, type OfferedPreset } from '../sharedUseRuns.ts'
import {
  paramsForPreset,
  rewriteWorkflowForRun,
  validateRequiredImageInputs,
  workflowOfItem,
  type ImageServerUrls,
} from '../workflow/rewriteWorkflow.ts'
import type { ActiveRun } from './activeRun.ts'
import {
  failRunWhenComfyStops,
  installMissingRequirements,
  startBackendAndWait,
  type RunnerComfyService,
  type WatchComfyStatus,
} from './backend.ts'
import { createPrompts, type Prompts } from './prompts.ts'

/**
 * What the steps below need from outside. Policy, service and developer mode are functions, so
 * each is asked at the moment of use rather than fixed when the run is set up.
 */
export interface DriveDeps extends Pick<Backends, 'ensureKsrvImageReady' | 'ensureSdCppImageReady'> {
  comfyService(): RunnerComfyService | undefined
  watchComfyStatus: WatchComfyStatus
  client: ComfyClient
  openSocket: typeof openComfySocket
  /** null while Shared Use is off; read when it is needed. */
  sharedUsePolicy(): SharedUseContentPolicy | null
  offeredPreset: OfferedPreset
  readMediaAsDataUri(url: string): Promise<string | undefined>
  isDeveloperMode(): boolean
  platform: string
  log: Pick<Log, 'info' | 'warn' | 'error'>
  clock: Clock
  /** For tests: how long ComfyUI may be silent before it is asked. */
  silenceMs?: number
}

/** While one of these runs, the window says that a model is being loaded. */
const LOADER_CLASSES = [
  'CheckpointLoaderSimple',
  'ImageOnlyCheckpointLoader',
  'UNETLoader',
  'UnetLoaderGGUF',
  'CLIPLoader',
  'DualCLIPLoader',
  'DualCLIPLoaderGGUF',
]

/** `onPosting` gets what the run has with ComfyUI, before it has anything there. */
export async function driveRun(run: ActiveRun, options: DriveDeps, onPosting: (prompts: Prompts) => void) {
  const { client, log, platform } = options
  run.setPhase('preparing-backend')

  // Read once, so the decision on the preset and the safety strength locked further down come from
  // the same policy, even if the setting changes during a long installation.
  const policy = options.sharedUsePolicy()
  const decision = await enforceSharedUseOnRun(run.payload, policy, options.offeredPreset)
  if ('error' in decision) return run.fail(decision.error)
  const { preset, inputs, trusted } = decision
  // Written back because later steps read the payload and not these variables: the image servers
  // take preset and inputs from it, and the prompts look at showPreview for each preview frame.
  Object.assign(run.payload, { preset, inputs, showPreview: decision.showPreview })
  // Checked on the inputs that the decision has returned, and before ComfyUI is touched, so a
  // forgotten picture costs no installation or start.
  const missing = validateRequiredImageInputs(inputs)
  if (missing.length > 0) return run.fail(failure('media/inputs-missing', { names: missing.join(', ') }))

  const service = options.comfyService()
  if (!service) throw new Error('ComfyUI backend service not found')
  // First the flags: an installation may start ComfyUI again.
  await service.setPresetParameters(preset.requiredComfyUiParameters ?? [])
  // Returns early without an error when the run has ended, hence the check after it. The same
  // check follows the other long steps.
  await installMissingRequirements(run, service, preset)
  if (run.hasEnded()) return undefined
  const baseUrl = await startBackendAndWait(run, service, options.watchComfyStatus)
  if (run.hasEnded()) return undefined
  if (!baseUrl) throw failure('media/not-ready')
  // Only now, with ComfyUI running: this watch fails the run on any status but 'running', so set
  // up earlier it would take 'starting' for a breakdown.
  failRunWhenComfyStops(run, options.watchComfyStatus)
  if (options.isDeveloperMode() && preset.name === DUMMY_PRESETS.model3d) await uploadFixtures(client)

  // Nothing comes back when the run has failed or ended in there. An empty object is a good
  // answer: the workflow needs neither server.
  const imageServers = await startImageServers(run, service, options)
  if (!imageServers || run.hasEnded()) return undefined
  run.awaitProgress()
  const params = paramsForPreset(preset, run.payload.params)
  const workflow = await rewriteWorkflowForRun(preset, params, inputs, platform, imageServers, {
    readMediaAsDataUri: options.readMediaAsDataUri,
    uploadInputFile: client.uploadInputFile,
  })
  // Works on the finished workflow, so it has to follow the rewriting. A strength of 0 is locked
  // too; only null or undefined skips this.
  if (trusted && policy?.safetyStrength != null) lockSafetyStrength(workflow, trusted, policy.safetyStrength)
  if (run.hasEnded()) return undefined

  const prompts = createPrompts({
    run,
    client,
    // Called again for each reconnection, so the token is asked for anew every time, while the
    // address stays the one from the start.
    openSocket: (clientId, handlers) =>
      options.openSocket({ baseUrl, token: service.getLoopbackAuthToken(), clientId, log, ...handlers }),
    loaderNodes: new Set(LOADER_CLASSES.flatMap((name) => findKeysByClassType(workflow, name))),
    // Asks for the policy again instead of using the one read above, so previews stop as soon as
    // they are disabled in the middle of a run.
    previewsAllowed: () => !options.sharedUsePolicy()?.previewDisabled,
    log,
    clock: options.clock,
    silenceMs: options.silenceMs,
  })
  // Handed over before connecting, so that the receiver can empty ComfyUI even when connecting or
  // posting fails halfway. Emptying does nothing until a prompt was submitted.
  onPosting(prompts)
  // The socket has to be open before the first prompt is posted, or what ComfyUI tells of its
  // beginning would go unheard.
  await prompts.connect().catch((error) => {
    throw failure('media/no-connection', { reason: extractMessage(error) })
  })
  // One workflow per item, differing by seed: a batch of 3 whose first seed is 41 posts 41, 42 and
  // 43. The order matters, because a prompt's position is taken as its item's position.
  await prompts.post(run.items().map(({ id, settings }) => workflowOfItem(workflow, settings.seed ?? 0, id)))
}

/** Nothing when the run can't have one that it needs; it has failed then. */
async function startImageServers(
  run: ActiveRun,
  service: RunnerComfyService,
  { ensureKsrvImageReady, ensureSdCppImageReady }: DriveDeps,
): Promise<ImageServerUrls | undefined> {
  const { preset, inputs, params, keepModelsLoaded = false } = run.payload
  const urls: ImageServerUrls = {}
  if (workflowUsesKsrvImage(preset.comfyUiApiWorkflow)) {
    // A model chosen in the inputs wins over the preset's first required model; an empty choice
    // falls back to the latter.
    const chosen = inputs.find(({ nodeInput }) => nodeInput === 'model')?.current
    const modelId = chosen ? String(chosen) : preset.requiredModels?.[0]?.model
    if (!modelId) return void run.fail('No model id configured for KSRV image generation.')
    // The size goes along as text, such as 1024x768.
    const server = await ensureKsrvImageReady(modelId, keepModelsLoaded, `${params.width}x${params.height}`)
    if (!server.success)
      return void run.fail(failure('media/no-image-server', { server: 'KSRV image server', reason: server.error }))
    urls.ksrv = server.url
  }
  if (workflowUsesSdCppImage(preset.comfyUiApiWorkflow)) {
    // Checked before the server is made ready, which would be in vain without the node that talks
    // to it.
    if (!service.customNodes.isBuiltinCustomNodeInstalled(SDCPP_IMAGE_NODE_PACKAGE)) {
      return void run.fail(
        `ComfyUI does not have the ${SDCPP_IMAGE_NODE_PACKAGE} node yet. Reinstall ComfyUI from the Setup page, then generate again.`,
      )
    }
    const server = await ensureSdCppImageReady(preset.requiredModels ?? [])
    // Comes before the look at the result, so a run that ended during the wait isn't failed on top
    // of that.
    if (run.hasEnded()) return undefined
    if (!server.success)
      return void run.fail(failure('media/no-image-server', { server: 'sd-server', reason: server.error }))
    urls.sdcpp = server.url
  }
  return urls
}

/** An 8 x 8 picture in one colour. */
const VIEW = 'iVBORw0KGgoAAAANSUhEUgAAAAgAAAAICAIAAABLbSncAAAAEUlEQVR42mOIyluAFTEMLQkAGVVaATvs9CsAAAAASUVORK5CYII='

async function uploadFixtures(client: ComfyClient) {
  await client.uploadInputFile({ ...GLB_FIXTURE, data: buildDummyGlb() })
  await client.uploadInputFile({
    ...VIEW_FIXTURE,
    data: new Blob([Buffer.from(VIEW, 'base64')], { type: 'image/png' }),
  })
}
