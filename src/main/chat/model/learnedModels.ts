/**
 * What has been learned of models, mostly from what their servers refused: how much they take and write, how they want to be
 * asked, and which prompts they won't have. It holds for chats and agents, and for as long as the application runs.
 */
import type { ChatModelConfig, ModelLimits } from '../../../common/types/chat.ts'
import type { Mend } from './refusedSettings.ts'

export interface LearnedModel {
  limits: ModelLimits
  /** Changes that all its requests need. */
  mends: Set<Mend>
  /** Ids of messages that it refused. */
  refusedPrompts: Set<string>
}

export function createLearnedModels() {
  const models = new Map<string, LearnedModel>()

  /** One that was loaded with another context size, here or on another computer at home, counts as another model. */
  return function learnedOf({ backend, cloud, modelId, readiness, contextWindow }: ChatModelConfig): LearnedModel {
    const key = JSON.stringify([backend, cloud?.upstreamBaseUrl, modelId, readiness?.contextSize, contextWindow])
    const learned = models.get(key) ?? { limits: {}, mends: new Set(), refusedPrompts: new Set() }
    models.set(key, learned)
    return learned
  }
}
