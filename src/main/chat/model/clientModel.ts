/** The model client's model for a turn's configuration: the client words the request, the rest is chatModels.ts. */
import { createOpenAICompatible } from '@ai-sdk/openai-compatible'
import type { LanguageModel } from 'ai'
import type { ChatModelConfig } from '../../../common/types/chat.ts'
import { withOwnCallIds } from './callIds.ts'
import type { ChatModelOptions, ChatModels } from './chatModels.ts'
import { applyRequestSettings, wireModelId } from './requestBody.ts'
import { splitThoughts } from './thoughts.ts'

/** Stands for whatever address a request will have. */
const PLACEHOLDER = 'http://model'

export function createClientModel(
  { createModelFetch, llmServerMtpArmed, takenCallIds }: ChatModels,
  config: ChatModelConfig,
  options: ChatModelOptions = {},
): LanguageModel {
  // Made once for each model, so the provider key that its first request looks up serves the later
  // ones too.
  const send = createModelFetch(config, options)
  const provider = createOpenAICompatible({
    name: config.backend,
    baseURL: PLACEHOLDER,
    includeUsage: true,
    // Asked again for each request, as the answer decides which fields the body may carry.
    transformRequestBody: (body) => applyRequestSettings(body, config, llmServerMtpArmed('karvex')),
    metadataExtractor: {
      // No metadata is wanted: the extractor is there because its `processChunk` sees the raw
      // events.
      extractMetadata: async () => undefined,
      createStreamExtractor: () => ({
        processChunk: (event) => options.onServerEvent?.(event),
        buildMetadata: () => undefined,
      }),
    },
    // The placeholder address is dropped here, since `send` finds the real one.
    async fetch(_url, init) {
      const { method, headers, signal, body } = init ?? {}
      if (typeof body !== 'string') throw new TypeError('A model request is text')
      return send({ method, headers, signal, body })
    },
  })
  // The set of taken ids belongs to the `ChatModels`, so models made from the same one don't give
  // two calls the same id.
  const model = withOwnCallIds(provider(wireModelId(config)), takenCallIds)
  return config.backend === 'cloud' && config.extractReasoning ? splitThoughts(model) : model
}
