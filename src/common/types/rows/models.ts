/** Model folders and the files in them. */
import type { DownloadedModel, Model, ModelLibraryScan, ModelLists, ModelPaths } from '../models.ts'
import { invoke, lockable, type IpcMutationResult, type IpcRow } from '../rows.ts'
import type { SetupData } from '../settings.ts'

export const modelsRows = {
  loadModels: invoke<[], Model[]>(),
  /** Folders that aren't named keep their place. */
  updateModelPaths: lockable(invoke<[modelPaths: Partial<ModelPaths>], ModelLists>()),
  restorePathsSettings: lockable(invoke<[], void>()),
  getDownloadedGGUFLLMs: invoke<[], string[]>(),
  getDownloadedKarvexLLMModels: invoke<[], string[]>(),
  getDownloadedEmbeddingModels: invoke<[], DownloadedModel[]>(),
  getComfyUIModels: invoke<[modelType: string], string[]>(),
  scanModelLibrary: invoke<[], ModelLibraryScan>(),
  showModelInFolder: invoke<[modelPath: string], IpcMutationResult>(),
  deleteModelPath: lockable(invoke<[modelPath: string], IpcMutationResult>()),
  getInitSetting: invoke<[], SetupData | undefined>(),

  /** Whether a model hub answers at the address, asked as downloads will ask. */
  verifyModelHub: invoke<[endpoint: string], IpcMutationResult>(),
} satisfies Record<string, IpcRow>
