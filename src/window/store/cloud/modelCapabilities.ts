/**
 * What one entry of a provider's model list says about its model. Most say nothing but the name, and such a model counts as
 * able to do everything; one that lists abilities can do what it lists.
 */
import { isRecord } from '../../../common/lib/isRecord.ts'
import { ASSUME_ALL_CAPABILITIES, type CloudModelCapabilities } from '../chat/cloudProviders.ts'

export function parseModelCapabilities(entry: Record<string, unknown>): CloudModelCapabilities {
  const contextLength = contextLengthOf(entry)
  const size = contextLength === undefined ? {} : { contextLength }
  if (!entry.capabilities && !entry.architecture && !Array.isArray(entry.supported_parameters)) {
    return { ...ASSUME_ALL_CAPABILITIES, ...size }
  }
  const capabilities = recordOf(entry.capabilities)
  const architecture = recordOf(entry.architecture)
  const modalities = textsOf(architecture.input_modalities ?? architecture.modality)
  const parameters = textsOf(entry.supported_parameters)
  const takes = (...names: string[]) => names.some((name) => parameters.includes(name))
  const reasons =
    capabilities.reasoning === true ||
    Boolean(entry.reasoning) ||
    takes('reasoning', 'include_reasoning', 'reasoning_effort')
  return {
    supportsVision: capabilities.vision === true || modalities.some((modality) => modality.includes('image')),
    supportsToolCalling: capabilities.tools === true || capabilities.function_calling === true || takes('tools'),
    supportsReasoning: reasons,
    reasoningAdvertised: reasons,
    ...size,
  }
}

/** Names of models that do something else, at providers whose lists hold nothing but names. */
const OTHER_WORK = /embedding|whisper|\btts\b|dall-e|moderation|transcribe|rerank|gpt-image/i
const OTHER_MODES = /embed|image|audio|speech|transcri|video|rerank|moderation/

/** Lists hold all that a provider sells: models that embed, draw, listen or speak as well. */
export function canChat(entry: Record<string, unknown>): boolean {
  const { output_modalities: outputs, modality } = recordOf(entry.architecture)
  const [written] = [entry.output_modalities, outputs, textsOf(modality)[0]?.split('->')[1]].filter(Boolean)
  if (written) return textsOf(written).some((output) => output.includes('text'))
  const [mode] = textsOf(entry.mode ?? entry.type)
  return !OTHER_MODES.test(mode ?? '') && !OTHER_WORK.test(String(entry.id))
}

function contextLengthOf(entry: Record<string, unknown>): number | undefined {
  return [
    entry.context_length,
    recordOf(entry.top_provider).context_length,
    entry.max_model_len,
    recordOf(entry.meta).n_ctx,
    entry.max_input_tokens,
    entry.context_window,
    entry.max_context_length,
  ]
    .map(tokenCount)
    .find((count) => count !== undefined)
}

function tokenCount(value: unknown): number | undefined {
  const count = Math.floor(typeof value === 'string' ? Number(value) : typeof value === 'number' ? value : NaN)
  return Number.isFinite(count) && count > 0 ? count : undefined
}

function recordOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {}
}

function textsOf(value: unknown): string[] {
  const list: unknown[] = Array.isArray(value) ? value : [value]
  return list.filter((item) => typeof item === 'string').map((text) => text.toLowerCase())
}
