/** What a request to the model says beyond the conversation: each server gets its own dialect. */
import { isRecord } from '../../../common/lib/isRecord.ts'
import { servedModelName } from '../../../common/lib/models/modelLibrary.ts'
import type { ChatModelConfig } from '../../../common/types/chat.ts'

type Body = Record<string, unknown>

export function wireModelId({ backend, modelId }: Pick<ChatModelConfig, 'backend' | 'modelId'>): string {
  return backend === 'cloud' ? modelId : servedModelName(modelId)
}

export function applyRequestSettings(body: Body, config: ChatModelConfig, draftsTokens: boolean): Body {
  const { model: _, ...rest } = body
  const request: Body = {
    ...(!config.omitModelInBody && { model: wireModelId(config) }),
    ...rest,
    // Only llama.cpp knows it; others refuse fields they don't know.
    ...(config.timingsPerToken && config.backend === 'llamaCPP' && { timings_per_token: true }),
    ...config.samplingRequestBody,
  }
  // A server that was launched without a draft model refuses the whole request.
  if (config.backend === 'karvex' && !draftsTokens) delete request.num_assistant_tokens
  const given = isRecord(request.chat_template_kwargs) ? request.chat_template_kwargs : {}
  const template = { ...given, ...config.chatTemplateKwargs }
  if (Object.keys(template).length > 0) request.chat_template_kwargs = template
  return request
}
