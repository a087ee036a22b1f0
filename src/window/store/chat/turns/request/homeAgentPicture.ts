/** The settings as the Home Agent's own tools read them: those of its turn, and what there is to change them to. */
import type { HomeAgentInferenceSnapshot } from '../../../../../common/types/chat.ts'
import type { LlmBackend } from '../../../../../common/types/models.ts'
import { useBackendServices } from '../../../backendServices.ts'
import { backendToService } from '../../backends.ts'
import { useTextInference } from '../../textInference.ts'
import type { ChatTurnSettings } from './turnSettings.ts'

/**
 * Builds a plain snapshot from two sources: the values in force come from the given turn, the
 * choices from the stores as they are at the call. Whatever the turn leaves undefined becomes
 * null, so the reader finds each key of the current settings filled or explicitly empty.
 */
export function describeForHomeAgent(turn: ChatTurnSettings): HomeAgentInferenceSnapshot {
  const { llmModels, llmEmbeddingModels, ragList } = useTextInference()
  const {
    backend,
    temperature,
    maxTokens,
    contextSize,
    systemPrompt,
    zmbxToolsEnabled,
    mcpToolsEnabled,
    metricsEnabled,
  } = turn.settings
  // Picks only the listed fields of each model. A capability that a model doesn't state counts as
  // false.
  const modelsOf = (type: LlmBackend) =>
    llmModels
      .filter((model) => model.type === type)
      .map(({ name, downloaded, maxContextSize, supportsToolCalling = false, supportsVision = false }) => ({
        name,
        downloaded,
        maxContextSize,
        supportsToolCalling,
        supportsVision,
      }))
  // Each device is a shallow copy, so the snapshot doesn't hand out the store's own objects. A
  // service that isn't found gives an empty list.
  const devicesOf = (type: LlmBackend) =>
    useBackendServices()
      .find(backendToService[type])
      ?.devices.map((device) => ({ ...device })) ?? []
  // A name may be listed more than once, but appears here once, at its first place. It counts as
  // downloaded if one of its entries is: A, B, A with only the last downloaded gives A true and B
  // false.
  const embeddingNames = [...new Set(llmEmbeddingModels.map(({ name }) => name))]
  return {
    backend,
    current: {
      model: turn.activeModel ?? null,
      embeddingModel: turn.activeEmbeddingModel ?? null,
      deviceId: turn.device?.id ?? null,
      temperature,
      maxTokens,
      contextSize,
      systemPrompt,
      zmbxToolsEnabled,
      mcpToolsEnabled,
      metricsEnabled,
      ragDocumentCount: ragList.length,
    },
    currentDeviceName: turn.device?.name ?? null,
    modelMaxContextSize: turn.maxContextSizeFromModel ?? null,
    llmModels: { llamaCPP: modelsOf('llamaCPP'), karvex: modelsOf('karvex'), cloud: modelsOf('cloud') },
    embeddingModels: embeddingNames.map((name) => ({
      name,
      downloaded: llmEmbeddingModels.some((model) => model.name === name && model.downloaded),
    })),
    devices: { llamaCPP: devicesOf('llamaCPP'), karvex: devicesOf('karvex') },
  }
}
