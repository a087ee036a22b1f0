/**
 * Hybrid Cloud: OpenAI-compatible endpoints beside the local backends, which one is in use, and what its models can do. Every
 * request to a provider is the main process's, which also keeps the keys; the window only remembers them to know that they
 * are there.
 */
import { defineStore } from 'pinia'
import { computed, ref, watch } from 'vue'
import { isPrivateHost } from '../../../common/lib/hosts.ts'
import type { IpcMutationResult } from '../../../common/types/rows.ts'
import { isDemoModeActive } from '../../lib/storage/demoAwareStorage.ts'
import { persistPick } from '../../lib/storage/persistPick.ts'
import { t } from '../../lib/texts.ts'
import {
  ASSUME_ALL_CAPABILITIES,
  cloudModelCapabilities,
  providerBaseUrl,
  type CloudModelCapabilities,
  type CloudProvider,
} from '../chat/cloudProviders.ts'

export const useCloudMode = defineStore('cloudMode', () => {
  const isFeatureEnabled = ref(false)
  /** A key is stored under its provider's id. Each visitor of a Shared Use station gets one that nobody else has used. */
  const firstId = isDemoModeActive() ? crypto.randomUUID() : 'custom'
  const providers = ref<CloudProvider[]>([{ id: firstId, name: 'Custom', baseUrl: '', models: [] }])
  /** One for all chats. */
  const usualProviderId = ref(firstId)
  /** Of the agent session that is shown, if any. */
  const sessionProviderId = ref<string>()
  /** The one in force on screen. */
  const selectedProviderId = computed({
    get: () => sessionProviderId.value ?? usualProviderId.value,
    set: (id) => void ((sessionProviderId.value === undefined ? usualProviderId : sessionProviderId).value = id),
  })
  persistPick('cloudMode', { isFeatureEnabled, providers, selectedProviderId: usualProviderId })

  /** In memory only. */
  const apiKeyCache = ref<Record<string, string>>({})
  /** The newest fetch of each provider; it counts no more once the address or the key changes. */
  const fetches = new Map<string, symbol>()

  const find = (id: string) => providers.value.find((provider) => provider.id === id)
  const selectedProvider = computed(() => find(selectedProviderId.value))
  const activeProviderBaseUrl = computed(() => providerBaseUrl(selectedProvider.value))
  const activeProviderApiKey = computed<string | undefined>(() => apiKeyCache.value[selectedProviderId.value])
  const activeProviderAuthStyle = computed(() => selectedProvider.value?.authStyle ?? 'bearer')

  function change(id: string, fields: Partial<CloudProvider>): void {
    providers.value = providers.value.map((provider) => (provider.id === id ? { ...provider, ...fields } : provider))
  }

  /** A list of models belongs to one address and one key. */
  function forgetModels(id: string, usualModel?: string): void {
    fetches.delete(id)
    change(id, { models: [], usualModel, modelCapabilities: undefined })
  }

  function addProvider(provider: Omit<CloudProvider, 'models'> & Partial<CloudProvider>): void {
    providers.value = [...providers.value, { models: [], ...provider }]
  }

  function updateProvider(id: string, fields: Partial<Omit<CloudProvider, 'id'>>): void {
    const provider = find(id)
    if (!provider) return
    const isElsewhere = providerBaseUrl({ ...provider, ...fields }) !== providerBaseUrl(provider)
    if (isElsewhere && !fields.models) forgetModels(id)
    change(id, fields)
    if (!isElsewhere) return
    // It belongs to the server that it was given for, and the main process knows whether this is still the one.
    delete apiKeyCache.value[id]
    void loadQuietly(id)
  }

  async function removeProvider(id: string): Promise<void> {
    fetches.delete(id)
    providers.value = providers.value.filter((provider) => provider.id !== id)
    if (usualProviderId.value === id) usualProviderId.value = providers.value[0]?.id ?? ''
    delete apiKeyCache.value[id]
    await hostApi.cloudProvider.deleteKey(id).catch((error: unknown) => console.warn("A provider's key stayed:", error))
  }

  /** An empty key deletes the stored one. */
  async function saveApiKey(id: string, typed: string): Promise<IpcMutationResult> {
    const answer = await hostApi.cloudProvider.saveKey(id, typed, providerBaseUrl(find(id)))
    if (!answer.success) return answer
    const key = typed.trim()
    const isOther = key !== (apiKeyCache.value[id] ?? '')
    if (key) apiKeyCache.value[id] = key
    else delete apiKeyCache.value[id]
    // The server is the same, so the model that answers there mostly is, too.
    if (isOther) forgetModels(id, usualModelOf(find(id)))
    return answer
  }

  async function loadApiKey(id: string): Promise<string | null> {
    const address = providerBaseUrl(find(id))
    const key = await hostApi.cloudProvider.getKey(id, address)
    if (key && address === providerBaseUrl(find(id))) apiKeyCache.value[id] = key
    return key
  }

  async function loadQuietly(id: string): Promise<void> {
    await loadApiKey(id).catch((error: unknown) => console.info(`The key of provider ${id} could not be read:`, error))
  }

  async function initConfig(): Promise<void> {
    if (isFeatureEnabled.value) await Promise.all(providers.value.map(({ id }) => loadQuietly(id)))
  }

  async function fetchModels(id: string): Promise<string[]> {
    const provider = find(id)
    if (!provider) throw new Error('Provider not found')
    const base = providerBaseUrl(provider)
    if (!base) throw new Error('Base URL is required')
    const thisFetch = Symbol(id)
    fetches.set(id, thisFetch)
    const [answer, { describeFailure, readModelList }] = await Promise.all([
      hostApi.cloudProvider.listModels(id, base, provider.authStyle ?? 'bearer'),
      import('./modelList.ts'),
    ])
    if (fetches.get(id) !== thisFetch) throw new Error(t('CLOUD_FETCH_CHANGED'))
    if (!answer.success) throw describeFailure(answer, { providerId: id, upstream: base })
    const { models, modelCapabilities } = readModelList(answer.data)
    const usual = usualModelOf(provider)
    // A server at home lists what it has loaded just now, and costs nothing.
    const isPaid = !isPrivateHost(URL.parse(base)?.hostname ?? '')
    const isKept = usual !== undefined && (models.includes(usual) || (isPaid && models.length > 0))
    change(id, { models, usualModel: isKept ? usual : models[0], modelCapabilities })
    return models
  }

  /** For lists that should be fresh but needn't: a provider that doesn't answer keeps its old one. */
  async function refreshModels(id: string): Promise<void> {
    if (!find(id)?.baseUrl.trim()) return
    await fetchModels(id).catch((error: unknown) => console.info('The list of models stays as it was:', error))
  }

  function capabilitiesFor(model: string): CloudModelCapabilities {
    return {
      ...(selectedProvider.value ? cloudModelCapabilities(selectedProvider.value, model) : ASSUME_ALL_CAPABILITIES),
    }
  }

  watch(isFeatureEnabled, initConfig, { immediate: true })
  watch(selectedProviderId, (id) => {
    if (isFeatureEnabled.value && id && !apiKeyCache.value[id]) void loadQuietly(id)
  })

  return {
    isFeatureEnabled,
    providers,
    usualProviderId,
    sessionProviderId,
    selectedProviderId,
    apiKeyCache,
    selectedProvider,
    activeProviderBaseUrl,
    activeProviderApiKey,
    activeProviderAuthStyle,
    selectProvider: (id: string) => void (selectedProviderId.value = id),
    toggleFeature: (on: boolean) => void (isFeatureEnabled.value = on),
    addProvider,
    updateProvider,
    removeProvider,
    saveApiKey,
    loadApiKey,
    initConfig,
    fetchModels,
    refreshModels,
    refreshSelectedProviderModels: () => refreshModels(selectedProviderId.value),
    capabilitiesFor,
  }
})

/** Providers put new models first, and those are often the dearest: the first one of the first list stays. */
function usualModelOf(provider: CloudProvider | undefined): string | undefined {
  return provider?.usualModel ?? provider?.models[0]
}
