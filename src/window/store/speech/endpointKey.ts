/**
 * The key of a speech endpoint that the user has set up himself. It lies in the system's keychain, beside those of the cloud
 * providers, and never with the endpoint's other fields. A visitor of a Shared Use station neither gets nor changes it.
 */
import { onScopeDispose, ref, watch, type Ref } from 'vue'
import { demandSuccess } from '../../lib/answers.ts'
import { isDemoModeActive } from '../../lib/storage/demoAwareStorage.ts'
import { t } from '../../lib/texts.ts'
import { ensureSecretStorageReady } from '../cloud/secretStorage.ts'
import { useErrors } from '../errors.ts'

/** Longer than a pause between two letters. */
const SAVE_DELAY_MS = 1000

export function useEndpointKey(id: string): { apiKey: Ref<string>; load(old?: unknown): Promise<void> } {
  const apiKey = ref('')
  let stored = ''
  let timer: ReturnType<typeof setTimeout> | undefined

  async function save(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    const key = apiKey.value.trim()
    if (key === stored || isDemoModeActive()) return
    try {
      if (key && (await ensureSecretStorageReady(t('CLOUD_INSECURE_STORAGE'))) === 'cancelled') return
      demandSuccess(await hostApi.cloudProvider.saveKey(id, key), 'The key could not be stored')
      stored = key
    } catch (failure) {
      useErrors().report(failure, { category: 'setup', code: 'speech/key-not-stored' })
    }
  }

  watch(apiKey, () => {
    clearTimeout(timer)
    timer = setTimeout(save, SAVE_DELAY_MS)
  })
  const saveNow = () => void (timer !== undefined && save())
  window.addEventListener('beforeunload', saveNow)
  onScopeDispose(() => {
    clearTimeout(timer)
    window.removeEventListener('beforeunload', saveNow)
  })

  return {
    apiKey,
    /** `old`: the key as an earlier version kept it, among the endpoint's other fields. */
    async load(old) {
      if (isDemoModeActive()) return
      if (typeof old === 'string' && old) {
        apiKey.value = old
        return save()
      }
      const key = await hostApi.cloudProvider.getKey(id).catch(() => null)
      // The user may have typed meanwhile.
      if (key && !apiKey.value) apiKey.value = stored = key
    },
  }
}
