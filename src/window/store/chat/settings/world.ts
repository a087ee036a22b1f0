/** What chats can choose from in this window, as the inference rules read it. Part of the chat settings store. */
import { computed } from 'vue'
import { informationOf } from '../../../../common/lib/backends.ts'
import { laterStores } from '../../../parts/laterStores.ts'
import { useBackendServices } from '../../backendServices.ts'
import { useCloudMode } from '../../cloud/cloudMode.ts'
import { useModels } from '../../models/models.ts'
import { useModelPreferences } from '../../models/preferences.ts'
import type { CloudProvider } from '../cloudProviders.ts'
import type { ChatWorld } from './inference.ts'
import { offeredChatModels, offeredEmbeddingModels } from './models.ts'

export interface LiveWorld extends ChatWorld {
  /** The same with another provider, which counts as switched on. */
  withProvider(provider: CloudProvider | undefined): ChatWorld
  /** The same without the provider that the session of an agent on screen has brought. */
  ofChats(): ChatWorld
}

/**
 * Builds the world from getters over the stores, so that a read gives the value of that moment and
 * a computed that reads it follows along. Spreading the result or taking it apart would freeze its
 * values.
 */
export function setUpWorld(): LiveWorld {
  const backends = useBackendServices()
  const models = useModels()
  const preferences = useModelPreferences()
  const cloudMode = useCloudMode()
  const isFavorite = (pathKey: string, name: string) => preferences.flagsFor(pathKey, name).favorite
  // An id that is in no list gives undefined, which then counts as having no provider.
  const find = (providerId: string) => cloudMode.providers.find(({ id }) => id === providerId)
  const cloudProvider = computed(() => find(cloudMode.selectedProviderId))
  const loadedModels = computed(() => informationOf(backends.info, 'llamacpp-backend')?.loadedModels)
  const modelsWith = (provider: CloudProvider | undefined) =>
    offeredChatModels(models.models, provider, isFavorite, loadedModels.value)
  // With the cloud switched off its models drop out of the list, while `cloudProvider` below goes
  // on naming the selected provider.
  const chatModels = computed(() => modelsWith(cloudMode.isFeatureEnabled ? cloudProvider.value : undefined))
  const embeddingModels = computed(() => offeredEmbeddingModels(models.models, isFavorite))

  return {
    get models() {
      return chatModels.value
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
      return cloudMode.isFeatureEnabled
    },
    get cloudProvider() {
      return cloudProvider.value
    },
    get homeAgentProxyUrl() {
      const { homeAgent } = laterStores
      // An empty address becomes undefined as well, which `??` would let through. The store is
      // looked up at the time of reading, since it may not be there yet.
      return homeAgent?.isHomeAgentActive ? homeAgent.homeAgentBaseUrl || undefined : undefined
    },
    ofChats() {
      const { sessionProviderId, usualProviderId, isFeatureEnabled } = cloudMode
      // Relies on `this`, so it has to be called on the world itself. If the usual provider isn't
      // in the list any more, the result has no provider, yet still counts as switched on.
      return sessionProviderId && isFeatureEnabled ? this.withProvider(find(usualProviderId)) : this
    },
    withProvider(provider) {
      // Plain values instead of getters: the result stays as it was when asked for, except for
      // what a caller reads anew by asking again.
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
