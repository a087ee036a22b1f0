/**
 * Hybrid Cloud: OpenAI-compatible endpoints beside the local backends, which one is in use, and what its models can do. Every
 * request to a provider is the main process's, which also keeps the keys; the window only remembers them to know that they
 * are there.
 */
import { defineStore } from 'pinia'
import { computed, ref, watch } from 'vue'
import { createAppError } from '../../../common/lib/appErrors.ts'
import { HYBRID_CLOUD_NAME } from '../../../common/lib/chat/openAiApi.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { IpcMutationResult } from '../../../common/types/rows.ts'
import { persistPick } from '../../lib/persistPick.ts'
import {
  ASSUME_ALL_CAPABILITIES,
  cloudModelCapabilities,
  providerBaseUrl,
  type CloudModelCapabilities,
  type CloudProvider,
} from '../chat/cloudProviders.ts'
import { parseModelCapabilities } from './modelCapabilities.ts'

const SHOWN_ANSWER = 300

export const useCloudMode = defineStore('cloudMode', () => {
  const isFeatureEnabled = ref(false)
  const providers = ref<CloudProvider[]>([{ id: 'custom', name: 'Custom', baseUrl: '', models: [] }])
  const selectedProviderId = ref('custom')
  persistPick('cloudMode', { isFeatureEnabled, providers, selectedProviderId })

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
  function forgetModels(id: string): void {
    fetches.delete(id)
    change(id, { models: [], modelCapabilities: undefined })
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
  }

  async function removeProvider(id: string): Promise<void> {
    fetches.delete(id)
    providers.value = providers.value.filter((provider) => provider.id !== id)
    delete apiKeyCache.value[id]
    await hostApi.cloudProvider.deleteKey(id).catch((error: unknown) => console.warn("A provider's key stayed:", error))
    if (selectedProviderId.value === id) selectedProviderId.value = providers.value[0]?.id ?? ''
  }

  /** An empty key deletes the stored one. */
  async function saveApiKey(id: string, typed: string): Promise<IpcMutationResult> {
    const answer = await hostApi.cloudProvider.saveKey(id, typed)
    if (!answer.success) return answer
    const key = typed.trim()
    const isOther = key !== (apiKeyCache.value[id] ?? '')
    if (key) apiKeyCache.value[id] = key
    else delete apiKeyCache.value[id]
    if (isOther) forgetModels(id)
    return answer
  }

  async function loadApiKey(id: string): Promise<string | null> {
    const key = await hostApi.cloudProvider.getKey(id)
    if (key) apiKeyCache.value[id] = key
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
    const answer = await hostApi.cloudProvider.listModels(id, base, provider.authStyle ?? 'bearer')
    if (fetches.get(id) !== thisFetch) throw new Error('The provider was changed meanwhile. Fetch its models again.')
    if (!answer.success) throw describeFailure(answer, { providerId: id, upstream: base })
    const described = answer.data
      .filter(isRecord)
      .map((entry): [string, CloudModelCapabilities] => [String(entry.id ?? ''), parseModelCapabilities(entry)])
      .filter(([name]) => name !== '')
    const models = described.map(([name]) => name)
    change(id, { models, modelCapabilities: Object.fromEntries(described) })
    return models
  }

  /** For lists that should be fresh but needn't: a provider that doesn't answer keeps its old one. */
  async function refreshSelectedProviderModels(): Promise<void> {
    if (!selectedProvider.value?.baseUrl.trim()) return
    await fetchModels(selectedProviderId.value).catch((error: unknown) =>
      console.info('The list of models stays as it was:', error),
    )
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
    refreshSelectedProviderModels,
    capabilitiesFor,
  }
})

/** The provider refused, answered something else than a list, or didn't answer. */
function describeFailure(
  { error, status, body }: { error: string; status?: number; body?: string },
  context: { providerId: string; upstream: string },
) {
  const request = `GET ${context.upstream}/v1/models`
  const common = { category: 'inference', surface: 'inline' } as const
  if (status !== undefined) {
    const reason = body?.trim().slice(0, SHOWN_ANSWER)
    return createAppError({
      ...common,
      code: 'cloud/fetch-models-http-error',
      context: { ...context, status },
      userMessage: `Failed to fetch models: HTTP ${status}${reason ? ` — ${reason}` : ''}`,
      technicalMessage: `${request} -> ${status}: ${body ?? ''}`,
    })
  }
  if (body !== undefined) {
    return createAppError({
      ...common,
      code: 'cloud/fetch-models-bad-json',
      context,
      userMessage: 'Provider response was not valid JSON (expected an OpenAI /v1/models list).',
      technicalMessage: `${request} returned unparseable JSON: ${error}`,
    })
  }
  return createAppError({
    ...common,
    code: 'cloud/fetch-models-unreachable',
    context,
    userMessage: `Could not reach the ${HYBRID_CLOUD_NAME} provider. Check the base URL and try again.`,
    technicalMessage: `${request} failed: ${error}`,
  })
}
