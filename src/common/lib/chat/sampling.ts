/**
 * The sampling that a model's publisher recommends, and how a request states it. Temperature and reasoning effort feed
 * settings that the user can override; everything else goes onto the request as it is.
 */
import type { InferenceDefaults, ReasoningEffort, SamplingProfile } from '../../types/models.ts'
import { isRecord } from '../isRecord.ts'

/** The server that a request is made for. Each refuses or ignores what only the other knows. */
type SamplingDialect = 'llamaCPP' | 'karvex'

/** What a turn may ask back of the context window; the rest is left for a prompt whose size isn't known yet. */
const MAX_OUTPUT_TOKEN_SHARE = 0.5

const WIRE_NAMES: [field: keyof SamplingProfile, llamaCPP: string, karvex: string | undefined][] = [
  ['topP', 'top_p', 'top_p'],
  ['topK', 'top_k', 'top_k'],
  ['presencePenalty', 'presence_penalty', 'presence_penalty'],
  ['frequencyPenalty', 'frequency_penalty', 'frequency_penalty'],
  ['minP', 'min_p', undefined],
  ['repetitionPenalty', 'repeat_penalty', 'repetition_penalty'],
]

/** The numbers for a turn that thinks, or for one that doesn't. */
export function resolveSampling(defaults: InferenceDefaults | undefined, thinking: boolean): SamplingProfile {
  if (!defaults) return {}
  const { thinking: whileThinking, instruct, reasoningEffort: _, ...base } = defaults
  return { ...base, ...(thinking ? whileThinking : instruct) }
}

/** Whether a setting may take a new recommendation: not once the user has chosen a value. */
export function isAdoptable<Value>(
  current: Value | undefined,
  adopted: Value | undefined,
  appDefault?: Value,
): boolean {
  return current === (adopted ?? appDefault)
}

/** A model that recommends a depth is one whose template reads it. */
export function recommendedReasoningEffort(defaults: InferenceDefaults | undefined): ReasoningEffort | undefined {
  return defaults?.reasoningEffort
}

/** Thinking is always stated where it can be switched: the models' templates differ in what silence means. */
export function chatTemplateKwargs({
  supportsThinkingToggle,
  thinkingEnabled,
  thinkingActive,
  reasoningEffort,
}: {
  supportsThinkingToggle: boolean
  thinkingEnabled: boolean
  thinkingActive: boolean
  reasoningEffort?: ReasoningEffort
}): { enable_thinking?: boolean; reasoning_effort?: ReasoningEffort } {
  return {
    ...(supportsThinkingToggle && { enable_thinking: thinkingEnabled }),
    ...(thinkingActive && reasoningEffort && { reasoning_effort: reasoningEffort }),
  }
}

/** For a title or a summary: the few tokens are for that, and a model that thinks would spend them before it. */
export function templateWithoutThinking(template: unknown): Record<string, unknown> | undefined {
  if (!isRecord(template)) return undefined
  if (!('enable_thinking' in template)) return template
  const { reasoning_effort: _, ...rest } = template
  return { ...rest, enable_thinking: false }
}

/** Without the temperature: that is the user's setting, and a recommendation here would override it. */
export function toRequestBody(profile: SamplingProfile, dialect: SamplingDialect = 'llamaCPP'): Record<string, number> {
  const fields = WIRE_NAMES.flatMap(([field, llamaCPP, karvex]) => {
    const name = dialect === 'karvex' ? karvex : llamaCPP
    const value = profile[field]
    return name === undefined || value === undefined ? [] : [[name, value] as const]
  })
  return Object.fromEntries(fields)
}

/** Keeps the answer's budget below the context window: some servers refuse the whole turn otherwise. */
export function boundMaxOutputTokens(maxTokens: number, contextWindow: number | undefined): number {
  if (!contextWindow || contextWindow < 0) return maxTokens
  return Math.min(maxTokens, Math.max(1, Math.floor(contextWindow * MAX_OUTPUT_TOKEN_SHARE)))
}
