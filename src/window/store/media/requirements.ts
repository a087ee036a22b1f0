/**
 * What a media preset needs before it can run: its backend, custom nodes, Python packages and models. A run looks after its
 * models by itself; these answers are for everything that asks beforehand.
 */
import { parseCustomNodeSpec } from '../../../common/lib/media/customNodeSpecs.ts'
import { mediaModelBackend } from '../../../common/lib/models/modelLibrary.ts'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import type { Preset, RequiredModel } from '../../../common/types/preset.ts'
import { comfyFetch } from '../../lib/loopbackFetch.ts'
import { t } from '../../lib/texts.ts'
import { withTraceSpan } from '../../lib/tracing.ts'
import { useBackendServices } from '../backendServices.ts'
import { requestDownload } from '../models/consent.ts'
import { useModels } from '../models/models.ts'
import type { PresetRequirementsData } from '../presets.ts'
import { toast } from '../toast.ts'

/**
 * The answers to all the questions together. A backend that isn't running is kept apart from what
 * is missing, because a download wouldn't cure it.
 */
interface PresetRequirements {
  backendRunning: boolean
  missingModels: DownloadModelParam[]
  missingCustomNodes: string[]
  missingPythonPackages: string[]
  allRequirementsMet: boolean
}

/**
 * Rejects when a model isn't on the hub: with an empty list its caller would go on, and a model server would later look for a
 * repository that doesn't exist.
 */
export async function getMissingComfyuiBackendModels(required: RequiredModel[]): Promise<DownloadModelParam[]> {
  const models = useModels()
  // Turns the preset's fields into the model library's: `model` becomes `repo_id`, and the licence
  // link changes its spelling. The backend follows from the kind of model.
  const checked = await models.checkModelAlreadyLoaded(
    required.map(({ type, model, additionalLicenceLink }) => ({
      repo_id: model,
      type,
      backend: mediaModelBackend(type),
      additionalLicenseLink: additionalLicenceLink,
    })),
  )
  // Models that are already there aren't looked up on the hub, so they pass even if their
  // repository has gone.
  const missing = checked.filter(({ already_loaded }) => !already_loaded)
  // One after another, ending at the first that isn't found, so the user gets one message and not
  // a pile of them.
  for (const { repo_id } of missing) {
    if (await models.checkIfHuggingFaceUrlExists(repo_id)) continue
    const message = t('MEDIA_MODEL_NOT_ON_HUB', { name: repo_id })
    toast.error(message)
    throw new Error(message)
  }
  return missing
}

/** Empties the graphics card of ComfyUI's models. */
export async function freeComfyMemory(): Promise<void> {
  const service = useBackendServices().info.find(({ serviceName }) => serviceName === 'comfyui-backend')
  await comfyFetch(`${service?.baseUrl}/free`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ free_memory: true }),
  })
}

/**
 * No preset, or one that lists no models, needs nothing; callers get an empty list rather than a
 * special case.
 */
export function getMissingModelsFor(preset: Preset | null): Promise<DownloadModelParam[]> {
  return preset ? getMissingComfyuiBackendModels(preset.requiredModels ?? []) : Promise.resolve([])
}

/** Asks for what is missing. A refusal rejects as a cancellation. */
export async function ensureModelsAreAvailableFor(preset: Preset | null): Promise<void> {
  const missing = await getMissingModelsFor(preset)
  // Returns before asking for a download, so a complete preset never brings up a question.
  if (missing.length === 0) return
  const names = missing.map(({ repo_id }) => repo_id).join(', ')
  // The names are joined only to label the trace. Awaiting here passes a refusal on to the caller,
  // so a run doesn't go ahead without its models.
  await withTraceSpan('models.download', () => requestDownload(missing), { attributes: { 'zmbx.models': names } })
}

async function checkPresetRequirements(preset: Preset | null) {
  // Only presets of type `comfy` have these two lists. For others, and for null, both are empty
  // and nothing is asked of the host.
  const { requiredCustomNodes = [], requiredPythonPackages = [] } = preset?.type === 'comfy' ? preset : {}
  const hasNode = (spec: string) => hostApi.comfyui.isCustomNodeInstalled(parseCustomNodeSpec(spec))
  const missingCustomNodes = await missingOf(requiredCustomNodes, hasNode)
  const missingPythonPackages = await missingOf(requiredPythonPackages, hostApi.comfyui.isPackageInstalled)
  return {
    hasMissingRequirements: missingCustomNodes.length + missingPythonPackages.length > 0,
    missingCustomNodes,
    missingPythonPackages,
  }
}

async function missingOf(names: string[], isThere: (name: string) => Promise<boolean>): Promise<string[]> {
  // Asks about all names at once. `Promise.all` keeps their order, so with `['a', 'b']` and the
  // answers true and false, `b` is what remains. One question that fails rejects the whole check.
  const answers = await Promise.all(names.map((name) => isThere(name)))
  return names.filter((_, index) => !answers[index])
}

/**
 * Goes through all the checks even if an early one finds something, so a dialog can show the gaps
 * together. It still rejects when a missing model isn't on the hub.
 */
export async function validatePresetRequirementsFor(preset: Preset | null): Promise<PresetRequirements> {
  // Without a preset this is false, so `allRequirementsMet` is false too, although all three lists
  // are empty.
  const backendRunning = preset !== null && useBackendServices().find('comfyui-backend')?.status === 'running'
  const { missingCustomNodes, missingPythonPackages } = await checkPresetRequirements(preset)
  const missingModels = await getMissingModelsFor(preset)
  const isComplete = [missingCustomNodes, missingPythonPackages, missingModels].every(({ length }) => length === 0)
  return {
    backendRunning,
    missingModels,
    missingCustomNodes,
    missingPythonPackages,
    allRequirementsMet: backendRunning && isComplete,
  }
}

/**
 * Leaves out whether the backend runs and passes on just the three lists, with `repo_id` as the
 * `name` to show.
 */
export function formatRequirementsForDialog(requirements: PresetRequirements): PresetRequirementsData {
  const { missingModels, missingCustomNodes, missingPythonPackages } = requirements
  return {
    missingModels: missingModels.map(({ repo_id, type }) => ({ name: repo_id, type })),
    missingCustomNodes,
    missingPythonPackages,
  }
}
