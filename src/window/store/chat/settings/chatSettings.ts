/**
 * Everything about a chat that a preset keeps and a user changes, as one plain record. The window holds one live record;
 * each preset stores its own, and each turn takes a copy.
 */
import { KSRV_MTP_ASSISTANT_TOKENS } from '../../../../common/lib/chat/draftDecoding.ts'
import type { LlmBackend, ReasoningEffort } from '../../../../common/types/models.ts'

export type ModelChoices = Record<LlmBackend, string | null>
type RagMode = 'standard' | 'trevaneKm'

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
  /** Which media workflows the model may use; one without an entry is on. */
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
const DEFAULT_CONTEXT_SIZE = 8192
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
