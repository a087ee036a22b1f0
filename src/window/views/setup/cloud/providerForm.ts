/**
 * The editing copy of one Hybrid Cloud provider. It reaches the store when another provider is chosen, when models are fetched
 * and when the user saves, not while typing. A typed key goes to the main process and is forgotten here.
 */
import { computed, reactive, ref, watch } from 'vue'
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import { t } from '../../../lib/texts.ts'
import { isSameServer, type CloudProvider } from '../../../store/chat/cloudProviders.ts'
import { useCloudMode } from '../../../store/cloud/cloudMode.ts'
// Comes with the page, so that the first list of models needn't wait for it.
import '../../../store/cloud/modelList.ts'
import { CLOUD_PROVIDER_PRESETS } from '../../../store/cloud/providerPresets.ts'
import { ensureSecretStorageReady } from '../../../store/cloud/secretStorage.ts'
import { useErrors } from '../../../store/errors.ts'
import { toast } from '../../../store/toast.ts'

export function useProviderForm() {
  const cloud = useCloudMode()
  const selectedId = ref(cloud.usualProviderId)
  const form = reactive({
    name: '',
    baseUrl: '',
    authStyle: 'bearer' as NonNullable<CloudProvider['authStyle']>,
    apiKey: '',
  })
  /** What happened to this provider since it was chosen. */
  const fresh = () => ({
    presetKey: '',
    keyError: '',
    fetchError: '',
    fetched: 0,
    justSaved: false,
  })
  const told = reactive(fresh())
  const busy = reactive({ fetching: false, saving: false })
  /** A key belongs to one server: with the address of another the user is asked for that one's. */
  const hasStoredKey = computed(() => {
    const stored = cloud.providers.find(({ id }) => id === selectedId.value)
    return Boolean(cloud.apiKeyCache[selectedId.value]) && stored !== undefined && isSameServer(stored, form)
  })

  /** What comes of a deed is told only while its provider is still the one shown. */
  function tell(id: string, news: Partial<typeof told>): void {
    if (selectedId.value === id) Object.assign(told, news)
  }

  /** The keyring may take its time; the form is this provider's at once, or the next deed would give it another's values. */
  async function load(id: string): Promise<void> {
    const found = cloud.providers.find((provider) => provider.id === id)
    if (!found) return
    selectedId.value = id
    const { name, baseUrl, authStyle = 'bearer' } = found
    Object.assign(form, { name, baseUrl, authStyle, apiKey: '' })
    Object.assign(told, fresh())
    await cloud.loadApiKey(id).catch((error: unknown) => console.info('The key could not be read:', error))
  }

  function apply(): void {
    cloud.updateProvider(selectedId.value, {
      name: form.name.trim() || 'Custom',
      baseUrl: form.baseUrl.trim(),
      authStyle: form.authStyle,
    })
  }

  /** Answers whether no typed key is left over. One that can't be stored stays in its field, with the reason below it. */
  async function saveKey(): Promise<boolean> {
    const id = selectedId.value
    const key = form.apiKey.trim()
    told.keyError = ''
    if (!key) return true
    try {
      if ((await ensureSecretStorageReady(t('CLOUD_INSECURE_STORAGE'))) === 'cancelled')
        throw new Error(t('CLOUD_KEY_NOT_STORED'))
      const answer = await cloud.saveApiKey(id, key)
      if (!answer.success) throw new Error(answer.error)
      // The keyring may take its time, and another key may stand there by now.
      if (selectedId.value === id && form.apiKey.trim() === key) form.apiKey = ''
      return true
    } catch (error) {
      tell(id, { keyError: extractMessage(error) })
      return false
    }
  }

  async function select(id: string): Promise<void> {
    if (!(await save())) return
    cloud.usualProviderId = id
    await load(id)
  }

  async function add(): Promise<void> {
    if (!(await save())) return
    const id = crypto.randomUUID()
    cloud.addProvider({ id, name: t('CLOUD_NEW_PROVIDER'), baseUrl: '' })
    await select(id)
  }

  async function remove(): Promise<void> {
    if (cloud.providers.length <= 1) return
    await cloud.removeProvider(selectedId.value)
    await load(cloud.usualProviderId)
  }

  function prefill(key: string): void {
    const preset = CLOUD_PROVIDER_PRESETS.find((known) => known.key === key)
    if (!preset) return
    const { name, baseUrl, authStyle } = preset
    told.presetKey = key
    Object.assign(form, { name, baseUrl, authStyle })
    apply()
  }

  async function fetchModels(): Promise<void> {
    const id = selectedId.value
    tell(id, { fetchError: '', fetched: 0 })
    busy.fetching = true
    try {
      apply()
      await saveKey()
      const { length: fetched } = await cloud.fetchModels(id)
      tell(id, { fetched })
      if (fetched === 0) toast.warning(t('CLOUD_NO_MODELS'))
    } catch (failure) {
      const defaults = { category: 'inference', code: 'cloud/fetch-models-failed', surface: 'inline' } as const
      tell(id, { fetchError: useErrors().report(failure, defaults).userMessage })
    } finally {
      busy.fetching = false
    }
  }

  /** Answers whether everything that was typed is kept now. */
  async function save(): Promise<boolean> {
    const id = selectedId.value
    busy.saving = true
    try {
      apply()
      const isKept = await saveKey()
      const hasModels = cloud.providers.some((provider) => provider.id === id && provider.models.length > 0)
      // They went with the old key or address.
      if (!hasModels && !busy.fetching) void cloud.refreshModels(id)
      return isKept
    } finally {
      busy.saving = false
    }
  }

  async function saveAndSay(): Promise<void> {
    const id = selectedId.value
    told.justSaved = false
    if (!(await save())) return
    tell(id, { justSaved: true })
    toast.success(t('CLOUD_PROVIDER_SAVED'))
  }

  void load(selectedId.value)
  watch(
    () => cloud.usualProviderId,
    (id) => {
      if (id !== selectedId.value) void load(id)
    },
  )

  return { selectedId, form, told, hasStoredKey, busy, select, add, remove, prefill, fetchModels, save, saveAndSay }
}
