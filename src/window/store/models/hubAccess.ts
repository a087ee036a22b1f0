/**
 * How the user reaches the model hub: the access token, and a mirror in its place. The token is a secret: the main
 * process keeps it encrypted, as it keeps the keys of cloud providers. Part of the models store.
 */
import { computed, ref, watch } from 'vue'
import { explain } from '../../lib/codedTexts.ts'
import { HUB_URL, isHubToken } from '../../lib/models/hub.ts'
import { readLocalSettings } from '../../lib/openingReads.ts'
import { isDemoModeActive } from '../../lib/storage/demoAwareStorage.ts'
import { t } from '../../lib/texts.ts'
import { useErrors } from '../errors.ts'
import { captureLegacyFields } from '../preferences/legacyFields.ts'
import { updateLocalSettingsReported } from '../settings/updateLocalSettings.ts'

/** Names the token among the stored keys. */
const KEY_ID = 'model-hub'

export function setUpHubAccess(storageKey: string) {
  const hfToken = ref<string>()
  const hfTokenIsValid = computed(() => isHubToken(hfToken.value))
  const hfEndpoint = ref(HUB_URL)
  /** Older versions kept the token in the open. */
  const legacy = captureLegacyFields(storageKey, ['hfToken'], true)
  let storedToken = ''
  let isSaving = false
  let hasWarned = false

  async function readToken(): Promise<void> {
    const stored = await hostApi.cloudProvider.getKey(KEY_ID).catch(() => null)
    storedToken = stored ?? ''
    const older = legacy.read()?.hfToken
    // The user may have typed one meanwhile.
    hfToken.value ??= storedToken || (typeof older === 'string' && older) || undefined
    if (storedToken) legacy.forget()
  }

  /** One save at a time, so that the last word counts. */
  async function saveToken(): Promise<void> {
    if (isSaving || isDemoModeActive()) return
    isSaving = true
    try {
      while ((hfToken.value ?? '') !== storedToken) {
        const token = hfToken.value ?? ''
        const answer = await hostApi.cloudProvider.saveKey(KEY_ID, token)
        if (!answer.success) throw new Error(answer.error)
        storedToken = token
        legacy.forget()
      }
    } catch (failure) {
      useErrors().report(failure, {
        code: 'model/token-not-saved',
        category: 'model',
        severity: 'warning',
        surface: hasWarned ? 'silent' : 'toast',
        userMessage: t('MODEL_HUB_TOKEN_NOT_SAVED'),
      })
      // Every letter that is typed comes by here.
      hasWarned = true
    } finally {
      isSaving = false
    }
  }

  /** The services go by the machine's settings, which may have been written elsewhere. */
  async function readEndpoint(): Promise<void> {
    const { huggingfaceEndpoint } = await readLocalSettings()
    hfEndpoint.value = huggingfaceEndpoint
  }

  watch(hfToken, saveToken)
  void readToken()
  readEndpoint().catch((error: unknown) => console.warn('The address of the model hub could not be read:', error))

  /** Never rejects. */
  async function verifyHfEndpoint(endpoint: string): Promise<{ success: true } | { success: false; error: string }> {
    try {
      // No mirror lets a page read its answers.
      const answer = await hostApi.verifyModelHub(endpoint)
      return answer.success ? answer : { success: false, error: explain(answer) }
    } catch (error) {
      return { success: false, error: explain(error) }
    }
  }

  /** Services take it over when they start again. */
  async function updateHfEndpoint(endpoint: string): Promise<void> {
    hfEndpoint.value = endpoint
    await updateLocalSettingsReported({ huggingfaceEndpoint: endpoint })
  }

  return {
    hfToken,
    hfTokenIsValid,
    hfEndpoint,
    verifyHfEndpoint,
    updateHfEndpoint,
    hfEndpointIsValid: computed(() => URL.canParse(hfEndpoint.value)),
  }
}
