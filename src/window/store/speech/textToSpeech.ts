/** Which engine speaks, and how the two of them are reached that answer as speech servers do: Kokoro and an endpoint of the user's own. */
import { defineStore } from 'pinia'
import { computed, ref } from 'vue'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { SPEECHT5_MODEL_NAME } from '../../../common/lib/speech/speechModels.ts'
import { explain } from '../../lib/codedTexts.ts'
import { prepareKokoroText, synthesizeSpeech, type SpeechEndpoint } from '../../lib/speech/speechClient.ts'
import { t } from '../../lib/texts.ts'
import { useBackendServices } from '../backendServices.ts'
import { withScheme } from '../chat/cloudProviders.ts'
import { useModels } from '../models/models.ts'
import { makeFileBackedPreference } from '../preferences/fileBackedPreference.ts'
import { useProductMode } from '../productMode.ts'
import { toast } from '../toast.ts'
import { useEndpointKey } from './endpointKey.ts'
import { fetchVoiceModels } from './fetchVoiceModels.ts'

/**
 * 'qwen3' is only remembered here; nothing in this store speaks with it. Where the engine matters
 * below, everything but 'external' is treated as Kokoro, which is how answers can be read aloud
 * while Qwen3 is chosen.
 */
export type TtsEngine = 'qwen3' | 'kokoro' | 'external'

export const KOKORO_VOICES = [
  'af_heart',
  'af_bella',
  'af_nicole',
  'af_sarah',
  'af_sky',
  'am_adam',
  'am_michael',
  'bf_emma',
  'bf_isabella',
  'bm_george',
  'bm_lewis',
] as const
/**
 * Taken from the list, so a voice added there is allowed here as well.
 */
type KokoroVoice = (typeof KOKORO_VOICES)[number]

const SECTION = 'textToSpeech'
/**
 * Spread into a new object wherever it is used, because the fields of `fallback` are changed in
 * place by the settings and would otherwise change these defaults.
 */
const NEW_ENDPOINT = { enabled: false, baseUrl: '', model: 'tts-1', voice: '' }

export const useTextToSpeech = defineStore(SECTION, () => {
  const backends = useBackendServices()
  const productMode = useProductMode()
  const models = useModels()

  const enabled = ref(false)
  const selectedEngine = ref<TtsEngine>('qwen3')
  const selectedKokoroVoice = ref<KokoroVoice>('af_heart')
  const fallback = ref({ ...NEW_ENDPOINT })
  const { apiKey, keyForRequest, load: loadKey } = useEndpointKey('text-to-speech', () => fallback.value.baseUrl)
  const preference = makeFileBackedPreference({
    section: SECTION,
    refs: { enabled, selectedEngine, selectedKokoroVoice, fallback },
    legacyKey: SECTION,
    // Keeps a key out of the file at each write that goes through the preference. A section whose
    // `fallback` isn't an object passes unchanged.
    toFile: (section) =>
      isRecord(section.fallback) ? { ...section, fallback: withoutKey(section.fallback) } : section,
  })

  // The order matters: the saved values must be in the refs before a key can be found among them,
  // and the key is handed to loadKey before the file is written without it. If loadKey fails, the
  // file still has the key for the next start.
  async function init(): Promise<void> {
    await preference.init()
    const { apiKey: oldKey, ...endpoint } = fallback.value as typeof fallback.value & { apiKey?: unknown }
    // Fills in fields that an older section lacks. One saved without `voice` gets an empty one;
    // otherwise externalEndpoint would call trim on undefined.
    fallback.value = { ...NEW_ENDPOINT, ...endpoint }
    await loadKey(oldKey)
    if (oldKey === undefined) return
    // The file would keep it until something else changes.
    const fields = { enabled, selectedEngine, selectedKokoroVoice, fallback }
    const section = Object.fromEntries(Object.entries(fields).map(([name, field]) => [name, field.value]))
    // This write doesn't pass through toFile, so it relies on `fallback` having lost its key
    // above. The trip through JSON turns Vue's reactive proxies into plain data, as proxies can't
    // be cloned.
    await hostApi.preferences.write(SECTION, JSON.parse(JSON.stringify(section)))
  }

  const isKokoroAvailable = computed(
    () => !productMode.isVoriduModeSelected && backends.find('karvex-backend')?.isSetUp === true,
  )
  const isExternalAvailable = computed(() => fallback.value.enabled && fallback.value.baseUrl.trim() !== '')

  function externalEndpoint(): SpeechEndpoint {
    const { baseUrl, model, voice } = fallback.value
    return {
      baseURL: withScheme(baseUrl.trim()),
      model: model.trim() || 'tts-1',
      voice: voice.trim() || selectedKokoroVoice.value,
      apiKey: keyForRequest(),
    }
  }

  /** null: nobody can speak now. A running Kokoro wins, unless the user has chosen the endpoint. */
  async function resolveSpeech(): Promise<SpeechEndpoint | null> {
    const baseURL = selectedEngine.value === 'external' ? null : await backends.getSpeechServerUrl()
    if (baseURL) {
      return {
        baseURL,
        model: SPEECHT5_MODEL_NAME.replaceAll('/', '---'),
        voice: selectedKokoroVoice.value,
        apiKey: '',
        prepareText: prepareKokoroText,
      }
    }
    return isExternalAvailable.value ? externalEndpoint() : null
  }

  /** Asks nothing, and never fails. */
  async function ensureSpeechServerRunning(): Promise<void> {
    if (selectedEngine.value === 'external' || !backends.find('karvex-backend')?.isSetUp) return
    try {
      // Without the model nothing is started and nothing is said; the caller finds out from
      // resolveSpeech, which then gives the endpoint or null.
      if (await models.checkSpeechModelExists(SPEECHT5_MODEL_NAME))
        await backends.startSpeechServer(SPEECHT5_MODEL_NAME)
    } catch (error) {
      console.error('Failed to ensure the speech server is running:', error)
    }
  }

  // The counterpart of ensureSpeechServerRunning for when the user has asked for speech: it may
  // ask for a download, and each failure reaches the caller. The models come first, as the server
  // is started with one of them.
  async function ensureKokoroReady(): Promise<void> {
    if (!backends.find('karvex-backend')?.isSetUp) throw new Error(t('SPEECH_TTS_NEEDS_KARVEX'))
    const missing = await models.getMissingSpeechModel(SPEECHT5_MODEL_NAME)
    if (missing.length > 0) await fetchVoiceModels(missing, t('SPEECH_KOKORO_DOWNLOAD_CANCELLED'))
    await backends.startSpeechServer(SPEECHT5_MODEL_NAME)
  }

  /** May ask for a download. Answers the voice that was used. */
  async function synthesizeToWav(text: string): Promise<{ audioBase64: string; voice: string }> {
    const endpoint = selectedEngine.value === 'external' ? chosenEndpoint() : await kokoroEndpoint()
    const { dataBase64 } = await synthesizeSpeech(text, endpoint)
    // The voice comes from the endpoint and not from the selection, since an endpoint of the
    // user's own may name another.
    return { audioBase64: dataBase64, voice: endpoint.voice }
  }

  function chosenEndpoint(): SpeechEndpoint {
    // Whoever chose the endpoint gets an error here if it is off or has no address; Kokoro doesn't
    // step in.
    if (!isExternalAvailable.value) throw new Error(t('SPEECH_TTS_NO_ENDPOINT'))
    return externalEndpoint()
  }

  async function kokoroEndpoint(): Promise<SpeechEndpoint> {
    await ensureKokoroReady()
    // If the server gives no address even now, this can still be the user's endpoint. The error
    // below is for when that is missing too.
    const endpoint = await resolveSpeech()
    if (!endpoint) throw new Error(t('SPEECH_TTS_NO_KOKORO'))
    return endpoint
  }

  // Leaves `enabled` and the endpoint as they are.
  function resetToDefaults(): void {
    selectedEngine.value = 'qwen3'
    selectedKokoroVoice.value = 'af_heart'
  }

  /** Once set-up is out of the way. Starts nothing and asks nothing. */
  async function initialize(): Promise<void> {
    if (productMode.isVoriduModeSelected) enabled.value = false
    // The other engines don't need what is looked for here.
    if (!enabled.value || selectedEngine.value !== 'kokoro') return
    const giveUp = (tell: () => void) => {
      enabled.value = false
      tell()
    }
    try {
      if (!isKokoroAvailable.value) {
        // With a usable endpoint speech stays on, because resolveSpeech turns to it when Kokoro
        // has no address.
        if (!isExternalAvailable.value) giveUp(() => toast.warning(t('SPEECH_TTS_OFF_NO_KARVEX')))
      } else if (!(await models.checkSpeechModelExists(SPEECHT5_MODEL_NAME)))
        giveUp(() => toast.warning(t('SPEECH_TTS_OFF_NO_MODEL')))
    } catch (error) {
      // A check that fails also switches speech off, but as an error with its reason.
      giveUp(() => toast.error(t('SPEECH_TTS_OFF', { error: explain(error) })))
    }
  }

  return {
    enabled,
    selectedEngine,
    selectedKokoroVoice,
    fallback,
    apiKey,
    isKokoroAvailable,
    isExternalAvailable,
    /** Somebody can read answers aloud; the Qwen3 engine would take too long for that. */
    available: computed(() => isKokoroAvailable.value || isExternalAvailable.value),
    init,
    resolveSpeech,
    ensureSpeechServerRunning,
    synthesizeToWav,
    resetToDefaults,
    initialize,
  }
})

/**
 * Makes a new object, so the `fallback` in use isn't touched. Only a field at the top level is
 * dropped.
 */
function withoutKey(endpoint: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(Object.entries(endpoint).filter(([name]) => name !== 'apiKey'))
}
