/**
 * Everything about a chat that a preset keeps and a user changes, as one plain record. The window holds one live record;
 * each preset stores its own, and each turn takes a copy.
 */
import { z } from 'zod'
import { KSRV_MTP_ASSISTANT_TOKENS } from '../../../../common/lib/chat/draftDecoding.ts'
import { llmBackendTypes, reasoningEfforts, type LlmBackend, type ReasoningEffort } from '../../../../common/types/models.ts'

export type ModelChoices = Record<LlmBackend, string | null>
export type RagMode = 'standard' | 'trevaneKm'

export interface ChatSettings {
  backend: LlmBackend
  selectedModels: ModelChoices
  selectedEmbeddingModels: ModelChoices
  systemPrompt: string
  maxTokens: number
  /** What a local backend allocates: the requested size within the bounds that hold now. */
  contextSize: number
  /** What was asked for; the bounds are always applied to this, so that a small model doesn't shrink it for good. */
  requestedContextSize: number
  /** Committed by hand at least once. */
  contextSizeEdited: boolean
  temperature: number
  /** The model's recommendation that `temperature` took last. While the two are equal, nobody has chosen a value. */
  temperatureFromModel: number | undefined
  reasoningEffort: ReasoningEffort | undefined
  reasoningEffortFromModel: ReasoningEffort | undefined
  thinkingEnabled: boolean
  /** Drafted tokens a step, for the model server's multi-token prediction. */
  numAssistantTokens: number
  metricsEnabled: boolean
  zmbxToolsEnabled: boolean
  mcpToolsEnabled: boolean
  /** Media work goes to the media specialist through one tool. */
  toolDelegationEnabled: boolean
  /** By tool; without an entry a tool is at its default. */
  builtinToolEnablement: Record<string, boolean>
  /** Spoken input gets a spoken answer. */
  speakReplies: boolean
  /** By media workflow; on without an entry. */
  builtinToolPresetEnablement: Record<string, boolean>
  /** By slot: a tool's name, a colon and a media type. */
  builtinToolDefaultPresets: Record<string, string>
  ragMode: RagMode
  /** The standard mode's size, while the knowledge manager needs a larger one. */
  stashedStandardContextSize: number | null
}

/** What is stored for a preset. Other stores keep fields of their own in it. */
export type SettingsBag = Record<string, unknown>

export const DEFAULT_TEMPERATURE = 0.7
export const DEFAULT_CONTEXT_SIZE = 8192
export const DEFAULT_SYSTEM_PROMPT =
  'You are a helpful AI assistant embedded in an application called Zembrix, developed by Dravix.\n' +
  '      You assist users by answering questions and providing information based on your training data and any additional ' +
  'context provided.'

export function initialChatSettings(): ChatSettings {
  return {
    backend: 'llamaCPP',
    selectedModels: noChoices(),
    selectedEmbeddingModels: noChoices(),
    systemPrompt: DEFAULT_SYSTEM_PROMPT,
    maxTokens: 1024,
    contextSize: DEFAULT_CONTEXT_SIZE,
    requestedContextSize: DEFAULT_CONTEXT_SIZE,
    contextSizeEdited: false,
    temperature: DEFAULT_TEMPERATURE,
    temperatureFromModel: undefined,
    reasoningEffort: undefined,
    reasoningEffortFromModel: undefined,
    thinkingEnabled: true,
    numAssistantTokens: KSRV_MTP_ASSISTANT_TOKENS,
    metricsEnabled: true,
    zmbxToolsEnabled: true,
    mcpToolsEnabled: true,
    toolDelegationEnabled: true,
    builtinToolEnablement: {},
    speakReplies: false,
    builtinToolPresetEnablement: {},
    builtinToolDefaultPresets: {},
    ragMode: 'standard',
    stashedStandardContextSize: null,
  }
}

export function noChoices(): ModelChoices {
  return { karvex: null, llamaCPP: null, cloud: null }
}

/** A damaged value counts as never stored, and costs only itself. */
const stored = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined)
const choices = stored(z.partialRecord(z.enum(llmBackendTypes), z.string().nullable()))

const SavedSettingsSchema = z.object({
  backend: stored(z.enum(llmBackendTypes)),
  selectedModels: choices,
  selectedEmbeddingModels: choices,
  selectedDeviceId: stored(z.string().nullable()),
  selectedDeviceUuid: stored(z.string().nullable()),
  systemPrompt: stored(z.string()),
  maxTokens: stored(z.number()),
  contextSize: stored(z.number()),
  requestedContextSize: stored(z.number()),
  contextSizeEdited: stored(z.boolean()),
  temperature: stored(z.number()),
  temperatureFromModel: stored(z.number()),
  reasoningEffort: stored(z.enum(reasoningEfforts)),
  reasoningEffortFromModel: stored(z.enum(reasoningEfforts)),
  thinkingEnabled: stored(z.boolean()),
  numAssistantTokens: stored(z.number()),
  metricsEnabled: stored(z.boolean()),
  zmbxToolsEnabled: stored(z.boolean()),
  mcpToolsEnabled: stored(z.boolean()),
  toolDelegationEnabled: stored(z.boolean()),
  /** Read by the rules of tool enablement, which keep a damaged map's good entries. */
  builtinToolEnablement: z.unknown().optional(),
  speakReplies: stored(z.boolean()),
  builtinToolPresetEnablement: stored(z.record(z.string(), z.boolean())),
  builtinToolDefaultPresets: stored(z.record(z.string(), z.string())),
  ragMode: stored(z.enum(['standard', 'trevaneKm'])),
  stashedStandardContextSize: stored(z.number().nullable()),
  /** Of a session's settings only. */
  cloudProviderId: stored(z.string()),
})
export type SavedSettings = z.infer<typeof SavedSettingsSchema>

export function readSettingsBag(bag: SettingsBag): SavedSettings {
  return SavedSettingsSchema.parse(bag)
}
