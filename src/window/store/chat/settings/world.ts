/** What chats can choose from in this window, as the inference rules read it. Part of the chat settings store. */
import { computed } from 'vue'
import { useBackendServices } from '../../backendServices.ts'
import type { CloudProvider } from '../cloudProviders.ts'
import { chatNeighbours } from '../neighbours.ts'
import type { ChatWorld } from './inference.ts'
import { offeredChatModels, offeredEmbeddingModels } from './models.ts'

export interface LiveWorld extends ChatWorld {
  /** The same with another provider, which counts as switched on. */
  withProvider(provider: CloudProvider | undefined): ChatWorld
}

export function setUpWorld(): LiveWorld {
  const backends = useBackendServices()
  const isFavorite = (pathKey: string, name: string) => chatNeighbours.modelPreferences.flagsFor(pathKey, name).favorite
  const cloudProvider = computed(() => {
    const { providers, selectedProviderId } = chatNeighbours.cloudMode
    return providers.find(({ id }) => id === selectedProviderId)
  })
  const modelsWith = (provider: CloudProvider | undefined) =>
    offeredChatModels(chatNeighbours.models.models, provider, isFavorite)
  const models = computed(() => modelsWith(chatNeighbours.cloudMode.isFeatureEnabled ? cloudProvider.value : undefined))
  const embeddingModels = computed(() => offeredEmbeddingModels(chatNeighbours.models.models, isFavorite))

  return {
    get models() {
      return models.value
    },
    get embeddingModels() {
      return embeddingModels.value
    },
    get services() {
      return backends.info
    },
    get llamaCppBuildVariant() {
      return backends.llamaCppBuildVariant
    },
    get isCloudOn() {
      return chatNeighbours.cloudMode.isFeatureEnabled
    },
    get cloudProvider() {
      return cloudProvider.value
    },
    get homeAgentProxyUrl() {
      return chatNeighbours.homeAgent.isHomeAgentActive
        ? chatNeighbours.homeAgent.homeAgentBaseUrl || undefined
        : undefined
    },
    withProvider(provider) {
      return {
        models: modelsWith(provider),
        embeddingModels: embeddingModels.value,
        services: backends.info,
        llamaCppBuildVariant: backends.llamaCppBuildVariant,
        isCloudOn: true,
        cloudProvider: provider,
        homeAgentProxyUrl: this.homeAgentProxyUrl,
      }
    },
  }
}
