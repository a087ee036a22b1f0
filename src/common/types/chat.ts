/**
 * Chat turns and conversations on the wire. The window submits a turn fully resolved and the main process never reads
 * its stores during the turn; for the few things only the window can do, the main process asks it (asks.ts). The
 * schemas keep the fields they name and drop every other one; they fill in no defaults.
 */
import { z } from 'zod'
import type { ZmbxUiMessage, ZmbxUiMessageChunk } from './message.ts'
import type { LlmBackend, ReasoningEffort } from './models.ts'

/** A JSON object whose fields all cross as they are. */
const openRecord = z.record(z.string(), z.unknown())

/* The model */

const ChatBackendSchema = z.enum(['llamaCPP', 'karvex', 'cloud'])

const ChatEmbeddingServiceSchema = z.enum(['llamacpp-backend', 'karvex-backend'])

/** What a local backend must load before the turn streams. */
export const ChatReadinessSchema = z.object({
  /** `llamacpp-backend` or `karvex-backend`. */
  serviceName: z.string(),
  /** The repository path, with `/`. */
  llmModelName: z.string(),
  embeddingModelName: z.string().optional(),
  contextSize: z.number().optional(),
  /** The model's own extra flags for the llama.cpp server. `--mmproj` names a projector as the hub does. */
  modelArgs: z.string().optional(),
})
export type ChatReadinessArgs = z.infer<typeof ChatReadinessSchema>

/** The facts that a trace of a turn carries; travels in `ChatModelConfig.trace`. */
export type ChatTraceContext = {
  preset?: string
  backend?: LlmBackend
  device?: string
  deviceName?: string
  cloudProvider?: string
  thinking?: boolean
  reasoningEffort?: ReasoningEffort
  sampling?: { temperature?: number; topP?: number; maxTokens?: number }
  /** A nested run inside a parent's tool call. */
  delegated?: boolean
}

/** Everything the main process needs to call the model, captured when the turn was submitted. */
const ChatModelConfigSchema = z.object({
  backend: ChatBackendSchema,
  /** For a local backend every `/` of the repository path is written `---`; for `cloud` the provider's id, verbatim. */
  modelId: z.string(),
  /** Where the window reaches the backend now; used only when no live base is known. */
  baseUrl: z.string().optional(),
  /** The request goes without `model`: the provider's own default. */
  omitModelInBody: z.boolean().optional(),
  /** Present exactly when `backend` is `cloud`. */
  cloud: z.object({ providerId: z.string(), upstreamBaseUrl: z.string().optional(), authStyle: z.string() }).optional(),
  /** In tokens, as the provider's list of models says; few do. */
  contextWindow: z.number().optional(),
  /** While the Home Agent is active: the local backend's own address behind its proxy. */
  homeAgentUpstreamUrl: z.string().optional(),
  /** Its presence makes the turn need the GPU. */
  readiness: ChatReadinessSchema.optional(),
  /** Sampling fields under their wire names, merged over the request body. */
  samplingRequestBody: openRecord.optional(),
  chatTemplateKwargs: openRecord.optional(),
  temperature: z.number().optional(),
  maxOutputTokens: z.int().min(1).optional(),
  supportsVision: z.boolean().optional(),
  /** Split `think` tags out into reasoning parts; only honoured for `cloud`. */
  extractReasoning: z.boolean().optional(),
  /** A `ChatTraceContext`. */
  trace: openRecord.optional(),
  timingsPerToken: z.boolean().optional(),
})
export type ChatModelConfig = z.infer<typeof ChatModelConfigSchema>

/** In tokens, as far as the model's server has told. */
export interface ModelLimits {
  /** For a conversation and its answer together. */
  contextWindow?: number
  answer?: number
  /** Absent while nobody knows. */
  takesTools?: boolean
}

/* Tools */

/** A tool as the model sees it; its body runs in the main process, selected by name. */
const ChatToolSpecSchema = z.object({
  name: z.string().min(1),
  description: z.string(),
  inputSchema: openRecord,
})
export type ChatToolSpec = z.infer<typeof ChatToolSpecSchema>

/** A media call whose `workflow` is not one of `names` gets `defaultWorkflow`; with no names nothing is repaired. */
const WorkflowRepairDataSchema = z.object({ names: z.array(z.string()), defaultWorkflow: z.string() })
export type WorkflowRepairData = z.infer<typeof WorkflowRepairDataSchema>

const ToolRepairDataSchema = z.object({
  comfyUI: WorkflowRepairDataSchema.optional(),
  comfyUiImageEdit: WorkflowRepairDataSchema.optional(),
})

/** The media specialist's prompt and tools, frozen when the turn was submitted. */
export const MediaAgentCatalogSchema = z.object({
  system: z.string(),
  toolSpecs: z.array(ChatToolSpecSchema),
  repairData: ToolRepairDataSchema.optional(),
})
export type MediaAgentCatalog = z.infer<typeof MediaAgentCatalogSchema>

/* Conversations, as their files and the window keep them */

export const ConversationKindSchema = z.enum(['main', 'homeAgent'])

export const ConversationThreadMetaSchema = z.object({
  presetName: z.string(),
  variant: z.string().nullish(),
  /** Absent reads as `main`. */
  kind: ConversationKindSchema.optional(),
})
export type ConversationThreadMeta = z.infer<typeof ConversationThreadMetaSchema>

const threadFields = {
  meta: ConversationThreadMetaSchema.nullable(),
  /** Hashes of the documents that this thread searches. */
  ragHashes: z.array(z.string()),
  /** `ZmbxUiMessage`s, oldest first; never looked into. */
  messages: z.array(z.unknown()),
  /** `messages` are only what a list shows of them; saving such a thread leaves those of the file as they are. */
  isOutline: z.literal(true).optional(),
}

export const ConversationSaveRequestSchema = z.object({
  id: z.string().min(1),
  ...threadFields,
  /** Absent leaves the stored key alone. */
  lastMainKey: z.string().nullish(),
})
export type ConversationSaveRequest = z.infer<typeof ConversationSaveRequestSchema>

/** What the window kept by itself before there were files; uploaded once. */
export const ConversationLegacyStateSchema = z.object({
  conversationList: z.record(z.string(), z.array(z.unknown())),
  conversationThreadMeta: z.record(z.string(), ConversationThreadMetaSchema).default({}),
  conversationRagSelection: z.record(z.string(), z.array(z.string())).default({}),
  lastMainKey: z.string().nullable().default(null),
})
export type ConversationLegacyState = z.infer<typeof ConversationLegacyStateSchema>

export const ConversationHydratedThreadSchema = z.object({ id: z.string(), ...threadFields })
export type ConversationHydratedThread = z.infer<typeof ConversationHydratedThreadSchema>

/** `empty`: nothing was ever written. */
export type ConversationBootstrap =
  | { status: 'empty' }
  | {
      status: 'ok'
      lastMainKey: string | null
      /** The most recently saved last. */
      threads: ConversationHydratedThread[]
      /** There are older ones: asked with this, the store gives those before it. */
      earlier?: string
    }

/* The turn */

/** Only `id` and `role` are checked; parts and metadata cross unchanged and are taken for what the window made them. */
const ChatMessageSchema = z
  .looseObject({ id: z.string(), role: z.string() })
  .transform((message): unknown => message)
  .pipe(z.custom<ZmbxUiMessage>())

const ChatRagRequestSchema = z.object({
  query: z.string(),
  documentHashes: z.array(z.string()).min(1),
  /** The partner's knowledge manager: whole groups from each document. */
  useGroupRetrieval: z.boolean(),
  embeddingServiceName: ChatEmbeddingServiceSchema,
  embeddingModel: z.string().min(1),
  maxResults: z.int().min(1),
  perDocResults: z.int().min(1),
})
export type ChatRagRequest = z.infer<typeof ChatRagRequestSchema>

/** A turn's search, with the question before, without which a follow-up says little. */
export type TurnSearch = ChatRagRequest & { conversationKey: string; previousQuery?: string }

/** The thread fields that are written together with the messages. */
const ChatTurnPersistSchema = z.object({
  meta: ConversationThreadMetaSchema.nullable(),
  ragHashes: z.array(z.string()),
  lastMainKey: z.string().nullish(),
})
export type ChatTurnPersist = z.infer<typeof ChatTurnPersistSchema>

const homeAgentModels = z.array(
  z.object({
    name: z.string(),
    downloaded: z.boolean().optional(),
    supportsToolCalling: z.boolean().optional(),
    supportsVision: z.boolean().optional(),
    maxContextSize: z.number().optional(),
  }),
)
const homeAgentDevices = z.array(z.looseObject({ id: z.string(), name: z.string() }))

/** The settings picture that the Home Agent's own tools read and compare against. */
const HomeAgentInferenceSnapshotSchema = z.object({
  backend: ChatBackendSchema,
  current: z.object({
    model: z.string().nullable(),
    embeddingModel: z.string().nullable(),
    deviceId: z.string().nullable(),
    temperature: z.number(),
    maxTokens: z.number(),
    contextSize: z.number(),
    systemPrompt: z.string(),
    zmbxToolsEnabled: z.boolean(),
    mcpToolsEnabled: z.boolean(),
    metricsEnabled: z.boolean(),
    ragDocumentCount: z.number(),
  }),
  currentDeviceName: z.string().nullish(),
  modelMaxContextSize: z.number().nullish(),
  llmModels: z.object({ llamaCPP: homeAgentModels, karvex: homeAgentModels, cloud: homeAgentModels }),
  embeddingModels: z.array(z.object({ name: z.string(), downloaded: z.boolean() })),
  devices: z.object({ llamaCPP: homeAgentDevices, karvex: homeAgentDevices, cloud: homeAgentDevices.optional() }),
})
export type HomeAgentInferenceSnapshot = z.infer<typeof HomeAgentInferenceSnapshotSchema>

export const ChatTurnRequestSchema = z.object({
  conversationKey: z.string().min(1),
  trigger: z.enum(['submit-message', 'regenerate-message']),
  /** The thread's whole list; for a regenerate already cut back to before the answer being redone. */
  messages: z.array(ChatMessageSchema),
  systemPrompt: z.string().nullable(),
  model: ChatModelConfigSchema,
  tools: z.array(ChatToolSpecSchema),
  /** Without it the turn writes no thread file. */
  persist: ChatTurnPersistSchema.optional(),
  rag: ChatRagRequestSchema.optional(),
  repairData: ToolRepairDataSchema.optional(),
  homeAgentDiagnostics: z.boolean().optional(),
  includeMcpInstructions: z.boolean().optional(),
  /** Sent exactly when `tools` holds the tool `media`. */
  mediaAgent: MediaAgentCatalogSchema.optional(),
  /** Developer setting: no GPU swap around the turn's media runs. */
  keepModelsLoaded: z.boolean().optional(),
  /** The window that the screenshot tool captures. */
  screenshotWindow: z.object({ id: z.string(), name: z.string(), program: z.string().optional() }).optional(),
  /** The thread's title, for naming the speech tool's files. */
  conversationLabel: z.string().optional(),
  /** Sent exactly while the Home Agent preset is active. */
  homeAgentInference: HomeAgentInferenceSnapshotSchema.optional(),
})
export type ChatTurnRequest = z.infer<typeof ChatTurnRequestSchema>

const ChatTurnSubmitResultSchema = z.object({ turnId: z.string() })
export type ChatTurnSubmitResult = z.infer<typeof ChatTurnSubmitResultSchema>

/** A live turn's chunks so far; only events above `sequence` are to be applied on top. */
const ChatTurnResumeSchema = z.object({
  turnId: z.string(),
  chunks: z.array(openRecord.pipe(z.custom<ZmbxUiMessageChunk>())),
  sequence: z.number(),
})
export type ChatTurnResume = z.infer<typeof ChatTurnResumeSchema>

const succeeded = z.literal(true)
const ChatTurnResumeResultSchema = z.discriminatedUnion('active', [
  z.object({ success: succeeded, active: z.literal(false) }),
  ChatTurnResumeSchema.extend({ success: succeeded, active: z.literal(true) }),
])
export type ChatTurnResumeResult = z.infer<typeof ChatTurnResumeResultSchema>

export const ChatSummarizeRequestSchema = z.object({ messagesText: z.string(), model: ChatModelConfigSchema })
export type ChatSummarizeRequest = z.infer<typeof ChatSummarizeRequestSchema>

/** One run of the nested media specialist; made and used inside the main process. */
const MediaAgentRunRequestSchema = MediaAgentCatalogSchema.extend({
  /** The delegating tool call's id. */
  runKey: z.string().min(1),
  /** The parent turn's conversation or agent session, within which the run nests. */
  conversationKey: z.string().optional(),
  /** Absent counts as `renderer` with a `conversationKey`, else as `agent`. */
  origin: z.enum(['renderer', 'agent']).optional(),
  request: z.string(),
  /** A data URI. */
  sourceImage: z.string().optional(),
  keepModelsLoaded: z.boolean().optional(),
  model: ChatModelConfigSchema,
})
export type MediaAgentRunRequest = z.infer<typeof MediaAgentRunRequestSchema>

const MediaAgentRunResultSchema = z.object({
  text: z.string(),
  steps: z.array(z.object({ toolName: z.string(), input: z.unknown(), output: z.unknown() })),
})
export type MediaAgentRunResult = z.infer<typeof MediaAgentRunResultSchema>

/** One request to a speech server that the main process makes for the window. */
export interface SpeechSynthesisRequest {
  baseURL: string
  model: string
  input: string
  voice?: string
  apiKey?: string
  /** `wav`, `mp3` or `opus`; absent or empty counts as `wav`. */
  format?: string
}
