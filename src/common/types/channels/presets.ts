/** Presets, the model catalogue and model folders, retrieval, embedding servers and compute figures. */
import type { ComputeSnapshot, ProbeReport } from '../compute.ts'
import type { DownloadedModel, LlamaCppVramInputs, Model, ModelLibraryScan, ModelLists, ModelPaths } from '../models.ts'
import type { PresetFile, UpdatePresetsFromDravixResult } from '../preset.ts'
import type { EmbedInquiry, IndexedDocument, RagSourceDocument, TrevaneKmIngestConfig, WarmupRequest } from '../rag.ts'
import { invoke, type IpcMutationResult, type IpcOk, type IpcOkWith, type IpcRow } from '../rows.ts'
import type { LaminarConfig } from '../tracing.ts'

/**
 * These names carry no namespace and share one flat key space with the other tables once
 * `CHANNELS` spreads them together. A name used twice raises no error there: the table spread
 * later wins, so a `getPlatform` added to the media table would silently replace this one.
 * `updateModelPaths` takes a partial record, so one folder can be changed alone, and it answers
 * the model lists. `cancelKmWarmup` has no argument and can't single out a document. `existsPath`
 * may answer undefined as well as false; code that must tell the two apart can't rely on a truth
 * test.
 */
export const presetsChannels = {
  updatePresetsFromDravixRepo: invoke<[], UpdatePresetsFromDravixResult>(),
  reloadPresets: invoke<[], PresetFile[]>(),
  getUserPresetsPath: invoke<[], string>(),
  loadUserPresets: invoke<[], PresetFile[]>(),
  saveUserPreset: invoke<[presetContent: string], boolean>(),
  /** True when no such preset is left, also when there was none. */
  deleteUserPreset: invoke<[name: string], boolean>(),

  loadModels: invoke<[], Model[]>(),
  /** Folders that aren't named keep their place. */
  updateModelPaths: invoke<[modelPaths: Partial<ModelPaths>], ModelLists>(),
  restorePathsSettings: invoke<[], void>(),
  getDownloadedGGUFLLMs: invoke<[], string[]>(),
  getDownloadedKarvexLLMModels: invoke<[], string[]>(),
  getDownloadedEmbeddingModels: invoke<[], DownloadedModel[]>(),
  getComfyUIModels: invoke<[modelType: string], string[]>(),
  scanModelLibrary: invoke<[], ModelLibraryScan>(),
  showModelInFolder: invoke<[modelPath: string], IpcMutationResult>(),
  deleteModelPath: invoke<[modelPath: string], IpcMutationResult>(),

  addDocumentToRAGList: invoke<[doc: IndexedDocument, trevaneKmConfig?: TrevaneKmIngestConfig], IndexedDocument>(),
  embedInputUsingRag: invoke<[embedInquiry: EmbedInquiry], RagSourceDocument[]>(),
  warmupKVCacheForDocument: invoke<[request: WarmupRequest], IpcOk>(),
  cancelKmWarmup: invoke<[], IpcOk>(),
  getEmbeddingServerUrl: invoke<[serviceName: string], IpcOkWith<{ url: string }>>(),
  ensureEmbeddingServerReady: invoke<[serviceName: string, embeddingModelName: string], IpcMutationResult>(),

  getLaminarConfig: invoke<[], LaminarConfig | null>(),
  getComputeMetrics: invoke<[], ComputeSnapshot | null>(),
  getLlamaCppVramInputs: invoke<[modelName: string, mmprojName?: string], LlamaCppVramInputs | null>(),
  getComputeMetricsDiagnostics: invoke<[], ProbeReport>(),
  getComfyUiDefaultParameters: invoke<[], string>(),
  getLlamaCppDefaultParameters: invoke<[], string>(),
  getPlatform: invoke<[], string>(),
  existsPath: invoke<[path: string], boolean | undefined>(),
} satisfies Record<string, IpcRow>
