/** Media runs against the small ComfyUI of the tests, with a service that starts and stops as told, and all they report. */
import { onTestFinished } from 'vitest'
import { mediaRequest } from '../../../../tests/fakes/comfyui/requests.ts'
import { startComfyUi, type StartComfyOptions } from '../../../../tests/fakes/comfyui/start.ts'
import { devPresets } from '../../../common/lib/media/dummies/dummyPresets.ts'
import type { ArtifactPhase } from '../../../common/types/lifecycle.ts'
import type { ArtifactRunParams, ArtifactRunPayload, MediaItem } from '../../../common/types/media.ts'
import type { ComfyUiPreset } from '../../../common/types/preset.ts'
import { createArtifact, type ArtifactDeps } from '../artifact.ts'
import type { ComfyNodes, RunnerComfyService } from '../run/backend.ts'

const TOKEN = 'loopback'
let runs = 0

/**
 * `params` is merged over a size of 64 by 32, but `rest` comes last and replaces whole fields, the
 * run id included. The counter gives each payload of this module its own id.
 */
export function payload(
  preset: ComfyUiPreset,
  params: Partial<ArtifactRunParams> = {},
  rest: Partial<ArtifactRunPayload> = {},
): ArtifactRunPayload {
  return { ...mediaRequest(`run-${(runs += 1)}`, preset, { width: 64, height: 32, ...params }), ...rest }
}

/**
 * Starts the small ComfyUI and builds an artifact whose service and reports write down what
 * happens. It has to be called inside a test, as the server is stopped by that test's finish hook.
 * `customNodes` is taken apart from the other overrides, so that a test can replace one of its
 * methods and keep the rest.
 */
export async function createRuns(
  comfyOptions: StartComfyOptions = {},
  { customNodes, ...overrides }: Partial<ArtifactDeps> & { customNodes?: Partial<ComfyNodes> } = {},
) {
  const comfy = await startComfyUi({ token: TOKEN, ...comfyOptions })
  onTestFinished(comfy.stop)
  const phases: ArtifactPhase[] = []
  const codes: string[] = []
  const errors: string[] = []
  const items: MediaItem[] = []
  const saved: MediaItem[][] = []
  // What the service was asked to do, in order, such as 'stop', 'flags --x', 'start'.
  const told: string[] = []
  const watchers = new Set<(status: string) => void>()

  // One object for the whole test, so `currentStatus` changes under whoever holds it.
  const service: RunnerComfyService & { currentStatus: string } = {
    currentStatus: 'running',
    baseUrl: comfy.baseUrl,
    // The call is noted first, and the watchers hear 'running' before the promise resolves.
    async start() {
      told.push('start')
      setStatus('running')
      return 'running'
    },
    async stop() {
      told.push('stop')
      setStatus('stopped')
      return 'stopped'
    },
    getLoopbackAuthToken: () => TOKEN,
    get_info: () => ({ errorDetails: { stderr: 'usage: main.py\nmain.py: error: no such argument\n' } }),
    // An empty list of flags leaves no entry in `told`.
    setPresetParameters: async (flags) => void (flags.length > 0 && told.push(`flags ${flags.join(' ')}`)),
    customNodes: {
      isCustomNodeInstalled: () => true,
      isBuiltinCustomNodeInstalled: () => true,
      isPackageInstalled: async () => true,
      installPypiPackage: async (name) => void told.push(`package ${name}`),
      installCustomNode: async ({ repoName }) => void told.push(`node ${repoName}`),
      ...customNodes,
    },
  }
  // The field is set before the watchers are called, so they can read it back from the service.
  function setStatus(status: string) {
    service.currentStatus = status
    for (const watcher of [...watchers]) watcher(status)
  }

  const log = { info: () => {}, warn: () => {}, error: () => {} }
  const artifact = createArtifact({
    comfyService: () => service,
    watchComfyStatus(watcher) {
      watchers.add(watcher)
      return () => void watchers.delete(watcher)
    },
    sharedUsePolicy: () => null,
    // Looks among the development presets by name; any other name gives undefined, as for a preset
    // that is hidden.
    offeredPreset: async (name) => devPresets.find((preset) => preset.name === name),
    backends: {
      ensureKsrvImageReady: async () => ({ success: false, error: 'none' }),
      ensureSdCppImageReady: async () => ({ success: false, error: 'none' }),
    },
    readMediaAsDataUri: async () => undefined,
    isDeveloperMode: () => true,
    platform: process.platform,
    log,
    orchestrator: { submitArtifactRun: async () => ({ state: 'failed', items: [] }), cancelArtifactRun: () => {} },
    questions: { ask: async () => ({ models: [] }) },
    requestDownloadConsent: async () => {},
    ...overrides,
    reports: {
      beginArtifactRunSnapshot: () => {},
      // Each report is appended, so an item that is reported twice is in the list twice.
      emitArtifactItem: (_tag, item) => void items.push(item),
      // Only a phase with a coded error adds to `codes`, so the two lists do not match by index.
      emitArtifactPhase(_tag, phase, _progress, _error, coded) {
        phases.push(phase)
        if (coded) codes.push(coded.code)
      },
      emitArtifactDone: () => {},
      emitFailure: ({ userMessage }) => void errors.push(userMessage),
      saveMediaItems: async (done) => void saved.push(done),
      log,
    },
  })

  return {
    comfy,
    artifact,
    service,
    setStatus,
    // True as long as a watcher has not been unsubscribed, which shows whether a run has let go of
    // the service.
    isWatched: () => watchers.size > 0,
    phases,
    codes,
    errors,
    items,
    saved,
    told,
    /** The graphs that ComfyUI got, in order. */
    prompts: async () =>
      (await comfy.requests())
        .filter(({ path, method }) => path === '/prompt' && method === 'POST')
        .map(({ body }) => (body as { prompt: ComfyUiPreset['comfyUiApiWorkflow'] }).prompt),
    // Asks the server itself over HTTP, past the artifact. One prompt that runs and two that wait
    // give 3.
    async queueLength() {
      const response = await fetch(`${comfy.baseUrl}/queue`, { headers: { Authorization: `Bearer ${TOKEN}` } })
      const { queue_running, queue_pending } = (await response.json()) as Record<string, unknown[]>
      return queue_running!.length + queue_pending!.length
    },
  }
}
