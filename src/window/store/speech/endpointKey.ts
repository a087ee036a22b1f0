/**
 * The key of a speech endpoint that the user has set up himself. It lies in the system's keychain, beside those of the cloud
 * providers, and never with the endpoint's other fields. It goes to no other server than the one that it was given for. A
 * visitor of a Shared Use station neither gets nor changes it.
 */
import { computed, onScopeDispose, ref, watch, type Ref } from 'vue'
import { demandSuccess } from '../../lib/answers.ts'
import { isDemoModeActive } from '../../lib/storage/demoAwareStorage.ts'
import { t } from '../../lib/texts.ts'
import { withScheme } from '../chat/cloudProviders.ts'
import { ensureSecretStorageReady } from '../cloud/secretStorage.ts'
import { useErrors } from '../errors.ts'

/** Longer than a pause between two letters. */
const SAVE_DELAY_MS = 1000

interface EndpointKey {
  /** As its field shows it: empty while the endpoint is another server than the key's. */
  apiKey: Ref<string>
  /** For a request. A key that was typed before the address belongs to that server from now on. */
  keyForRequest(): string
  /** `old`: the key as an earlier version kept it, among the endpoint's other fields. */
  load(old?: unknown): Promise<void>
}

export function useEndpointKey(id: string, address: () => string): EndpointKey {
  const known = ref<{ key: string; server?: string }>({ key: '' })
  let stored = known.value
  let timer: ReturnType<typeof setTimeout> | undefined

  const server = computed(() => {
    const typed = withScheme(address().trim())
    return typed ? (URL.parse(typed)?.origin ?? typed) : undefined
  })
  const apiKey = computed({
    get: () => (known.value.server === undefined || known.value.server === server.value ? known.value.key : ''),
    set(key) {
      known.value = { key, server: server.value }
      clearTimeout(timer)
      timer = setTimeout(save, SAVE_DELAY_MS)
    },
  })

  async function save(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    const { key, server: owner } = { ...known.value, key: known.value.key.trim() }
    const isStored = key === stored.key && (!key || owner === stored.server)
    if (isStored || isDemoModeActive()) return
    try {
      if (key && (await ensureSecretStorageReady(t('CLOUD_INSECURE_STORAGE'))) === 'cancelled') return
      const answer = await hostApi.cloudProvider.saveKey(id, key, owner)
      demandSuccess(answer, 'The key could not be stored')
      stored = { key, server: owner }
    } catch (failure) {
      useErrors().report(failure, { category: 'setup', code: 'speech/key-not-stored' })
    }
  }

  /** Also makes one that belongs to no server yet that server's. */
  async function read(): Promise<void> {
    if (isDemoModeActive()) return
    const asked = server.value
    const key = await hostApi.cloudProvider.getKey(id, asked).catch(() => null)
    // The user may have typed meanwhile.
    if (!key || apiKey.value || asked !== server.value) return
    stored = known.value = { key, server: asked }
  }

  // Back at the server that has one.
  watch(server, () => void (!apiKey.value && read()))
  const saveNow = () => void (timer !== undefined && save())
  window.addEventListener('beforeunload', saveNow)
  onScopeDispose(() => {
    clearTimeout(timer)
    window.removeEventListener('beforeunload', saveNow)
  })

  return {
    apiKey,
    keyForRequest() {
      const key = apiKey.value
      if (key && known.value.server === undefined) {
        known.value = { key, server: server.value }
        void read()
      }
      return key
    },
    async load(old) {
      if (isDemoModeActive()) return
      if (typeof old !== 'string' || !old) return read()
      known.value = { key: old, server: server.value }
      return save()
    },
  }
}
