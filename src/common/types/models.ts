/**
 * Language models as both processes speak of them: the backends that serve them, what the model catalogue says about
 * each, and the facts of a model file that the memory estimate needs. Models are named as the hub names them
 * ("owner/repo" or "owner/repo/file.gguf"), never by their place on disk.
 */
import { z } from 'zod'
import { ksrvReasoningParsers, ksrvToolParsers, llmBackendTypes, reasoningEfforts } from '../lib/models/choices.ts'

export type LlmBackend = (typeof llmBackendTypes)[number]
export type ReasoningEffort = (typeof reasoningEfforts)[number]

const samplingFields = {
  temperature: z.number().optional(),
  topP: z.number().optional(),
  topK: z.number().optional(),
  minP: z.number().optional(),
  presencePenalty: z.number().optional(),
  frequencyPenalty: z.number().optional(),
  repetitionPenalty: z.number().optional(),
}

const SamplingProfileSchema = z.object(samplingFields)
export type SamplingProfile = z.infer<typeof SamplingProfileSchema>

/** The publisher's recommendations: a shared base, and what differs for turns that think and turns that do not. */
const InferenceDefaultsSchema = z.object({
  ...samplingFields,
  thinking: SamplingProfileSchema.optional(),
  instruct: SamplingProfileSchema.optional(),
  reasoningEffort: z.enum(reasoningEfforts).optional(),
})
export type InferenceDefaults = z.infer<typeof InferenceDefaultsSchema>

/** One entry of the model catalogue `models.json`. The catalogue's order is the order of preference. */
export const ModelSchema = z.object({
  name: z.string(),
  type: z.enum(['embedding', ...llmBackendTypes]),
  /** The backend of an embedding model. */
  backend: z.enum(llmBackendTypes).optional(),
  /** The vision projector of a GGUF model, named like a model. */
  mmproj: z.string().optional(),
  /** Never in a catalogue file; set when the catalogue is merged with what lies on disk. */
  downloaded: z.boolean().optional(),
  supportsReasoning: z.boolean().optional(),
  supportsThinkingToggle: z.boolean().optional(),
  supportsToolCalling: z.boolean().optional(),
  toolParser: z.enum(ksrvToolParsers).optional(),
  reasoningParser: z.enum(ksrvReasoningParsers).optional(),
  /** The repository ships a draft graph for multi-token prediction. */
  enableMtp: z.boolean().optional(),
  supportsVision: z.boolean().optional(),
  supportsCoding: z.boolean().optional(),
  supportsAgentic: z.boolean().optional(),
  maxContextSize: z.number().optional(),
  inferenceDefaults: InferenceDefaultsSchema.optional(),
  /** Extra llama-server flags, placed before the user's own so that the user's win. */
  llamaCppArgs: z.string().optional(),
  npuSupport: z.boolean().optional(),
  largeMoe: z.boolean().optional(),
  /** Offered only on a machine with the partner's SSD. */
  requiresTrevane: z.boolean().optional(),
})
export type Model = z.infer<typeof ModelSchema>
export type ModelType = Model['type']

/** A model found on disk rather than in the catalogue. */
export type DownloadedModel = Model & { downloaded: true; default: false }

/** Absolute model folders by path key. A key that the configuration lacks is absent; the three named ones may be ''. */
export type ModelPaths = { ggufLLM: string; karvexLLM: string; embedding: string } & Partial<Record<string, string>>

/** Model names by kind. */
export type ModelLists = { embedding: string[] } & Partial<Record<string, string[]>>

export type ModelUseCase = 'llm' | 'embedding' | 'media' | 'speech'
export type ModelServiceBackend = 'llama_cpp' | 'karvex' | 'comfyui' | 'qwen3_tts' | 'whisper'

/** One model on disk, as the library scan reports it. */
export interface ScannedModel {
  pathKey: string
  useCase: ModelUseCase
  serviceBackend: ModelServiceBackend
  /** Relative to the scanned folder, with "/" on every system and "---" as on disk. */
  name: string
  absolutePath: string
  sizeBytes: number
  /** The newest modification time within the model, in milliseconds since 1970. */
  modifiedAt: number
  isDirectory: boolean
  /** What a download has left that was stopped or has failed. The name is the hub's then. */
  isUnfinished?: true
}

export interface ModelLibraryScan {
  models: ScannedModel[]
  /** Path keys whose folders could not be read; the others were scanned all the same. */
  failedPathKeys: string[]
}

/** What a GGUF header says about a model's shape. */
export interface GgufArch {
  architecture?: string
  blockCount?: number
  embeddingLength?: number
  feedForwardLength?: number
  contextLength?: number
  vocabSize?: number
  headCount?: number
  /** The largest value when the header gives one for each layer. */
  headCountKv?: number
  headCountKvByLayer?: number[]
  keyLength?: number
  valueLength?: number
  slidingWindow?: number
  slidingWindowPattern?: boolean[]
  fullAttentionInterval?: number
  kvLoraRank?: number
  keyLengthMla?: number
  keyLengthSwa?: number
  valueLengthSwa?: number
  sharedKvLayers?: number
  ssmInnerSize?: number
  ssmStateSize?: number
  ssmGroupCount?: number
  ssmConvKernel?: number
  nextnPredictLayers?: number
}

export interface LlamaCppVramInputs {
  arch: GgufArch
  /** All shards of a split model together. */
  weightsBytes: number
  /** 0 without a projector, and when its size is unknown. */
  mmprojBytes: number
}
