/** The model catalogue, the model folders, and revealing and deleting what lies in them. */
import type { Model } from '../../common/types/models.ts'
import type { modelsRows } from '../../common/types/rows/models.ts'
import type { LocalSettings, SetupData } from '../../common/types/settings.ts'
import { answered, mutation } from '../kernel/wire/answers.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'
import { deleteModel, resolveModelPath } from '../models/modelDeletion.ts'
import type { PathsManager } from '../models/modelFolders.ts'
import {
  scanComfyUIModels,
  scanEmbedding,
  scanGGUFLLMModels,
  scanKarvexModels,
  scanModelLibrary,
} from '../models/modelScans.ts'
import type { Log } from '../observability/log.ts'

interface ModelsDeps {
  settings: LocalSettings
  folders: PathsManager
  resolveModels(settings: LocalSettings): Promise<Model[]>
  version: string
  revealInFolder(path: string): void
  /** ComfyUI's own model tree, once ComfyUI is known; it keeps second copies of some models. */
  comfyUiModels(): string | undefined
  fetchRemote(url: string, request: { signal: AbortSignal }): Promise<Response>
  log: Pick<Log, 'warn'>
}

/** Something small that the hub and its mirrors have: llama.cpp's own makers keep their models there. */
const KNOWN_ADDRESS = '/api/organizations/ggml-org/avatar'
/**
 * Limits the wait for a hub that doesn't respond. When it runs out, the signal aborts the request
 * and the check is answered as failed.
 */
const HUB_TIMEOUT_MS = 15_000

export function buildModelsRegistry(deps: ModelsDeps): InvokeHandlers<typeof modelsRows> {
  const { folders, log } = deps
  // Taken once, when the registry is built, and used by all scans below. New folders reach them
  // only if the manager changes this object in place; a replacement would go unnoticed.
  const paths = folders.modelPaths
  return {
    getInitSetting: () => setupData(deps),
    verifyModelHub: (_context, endpoint) => mutation(() => verifyModelHub(deps, endpoint)),
    loadModels: () => deps.resolveModels(deps.settings),
    updateModelPaths(_context, modelPaths) {
      // The update has to come before the scan, so that the lists in the answer belong to the new
      // folders.
      folders.updateModelPaths(modelPaths)
      return folders.scanAll()
    },
    // Returns nothing, unlike updateModelPaths, so the window has to ask for the lists itself.
    restorePathsSettings: () => void folders.restoreDefaultModelPaths(),
    getDownloadedGGUFLLMs: () => scanGGUFLLMModels(paths, log),
    getDownloadedKarvexLLMModels: () => scanKarvexModels(paths),
    getDownloadedEmbeddingModels: () => scanEmbedding(paths, log),
    getComfyUIModels: (_context, modelType) => scanComfyUIModels(paths, modelType, log),
    scanModelLibrary: () => scanModelLibrary(paths, log),
    showModelInFolder: (_context, modelPath) =>
      mutation(() => {
        const resolved = resolveModelPath(paths, modelPath)
        // Thrown so that mutation passes the text on. Only a path that was resolved gets to the
        // file manager.
        if ('error' in resolved) throw new Error(resolved.error)
        deps.revealInFolder(resolved.path)
      }),
    // ComfyUI's tree is asked for at each deletion, because it may become known only after the
    // registry was built.
    deleteModelPath: (_context, modelPath) => answered(() => deleteModel(paths, modelPath, deps.comfyUiModels(), log)),
  }
}

async function verifyModelHub({ fetchRemote }: ModelsDeps, endpoint: string): Promise<void> {
  // Removes all trailing slashes, because the known address begins with one: 'hub//' and 'hub'
  // lead to the same request.
  const { ok, status, body } = await fetchRemote(endpoint.replace(/\/+$/, '') + KNOWN_ADDRESS, {
    signal: AbortSignal.timeout(HUB_TIMEOUT_MS),
  })
  // Only the status is of interest, so the body is given up unread. This comes before the check so
  // that a refused request lets go of its connection too.
  await body?.cancel()
  // A hub that answers 404 makes the window read 'HTTP 404'.
  if (!ok) throw new Error(`HTTP ${status}`)
}

/**
 * Reads the paths from the manager at each call. No wrapper stands around this row, so a rejection
 * of the writability check rejects the call itself.
 */
async function setupData({ folders, version }: ModelsDeps): Promise<SetupData> {
  return {
    modelLists: folders.scanAll(),
    modelPaths: folders.modelPaths,
    version,
    modelFolderReadOnly: !(await folders.isModelDirWritable()),
  }
}
