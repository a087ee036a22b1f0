/**
 * Which engine writes down speech, and whether it can. The user's choice, the engine that is preferred and the one that is
 * used are three things: a choice that isn't installed gives way to one that is.
 */
import { defineStore } from 'pinia'
import { computed, ref, watch } from 'vue'
import { WHISPER_STANDALONE_MODELS } from '../../../common/lib/speech/speechModels.ts'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import { explain } from '../../lib/codedTexts.ts'
import type { TranscriptionEndpoint } from '../../lib/speech/transcriptionClient.ts'
import { persistPick } from '../../lib/storage/persistPick.ts'
import { t } from '../../lib/texts.ts'
import { canHave } from '../backends/canHave.ts'
import { useBackendServices } from '../backendServices.ts'
import { withScheme } from '../chat/cloudProviders.ts'
import { requestDownload } from '../models/consent.ts'
import { useModels } from '../models/models.ts'
import { useProductMode } from '../productMode.ts'
import { toast } from '../toast.ts'
import { useEndpointKey } from './endpointKey.ts'
import { startSpeechService } from './startSpeechService.ts'

/** On the model server, in a service of its own, or wherever the user says. */
export type SttEngine = 'whisper' | 'standalone' | 'external'

/**
 * What both ensure…Ready functions answer. It tells the caller whether to hold back the recording,
 * because a question about a download has come between the user's click and their speech.
 */
export interface SttReadyResult {
  /** The user was asked for a download, and isn't speaking yet. */
  downloadPrompted: boolean
}

const DEFAULT_KSRV_MODEL = 'Karvex/whisper-base-int8-kx'
/**
 * The `!` counts on the list having an entry; an empty list would throw as soon as this module
 * loads.
 */
const DEFAULT_STANDALONE_MODEL = WHISPER_STANDALONE_MODELS[0]!.repo

export const useSpeechToText = defineStore('speechToText', () => {
  const backends = useBackendServices()
  const productMode = useProductMode()
  const models = useModels()

  const enabled = ref(false)
  const selectedSttEngine = ref<SttEngine>('whisper')
  const selectedStandaloneModel = ref(DEFAULT_STANDALONE_MODEL)
  const selectedKsrvModel = ref(DEFAULT_KSRV_MODEL)
  const fallback = ref({ enabled: false, baseUrl: '', model: 'whisper-1' })
  // The next line looks for an apiKey in `fallback`, which its initial value doesn't have, so it
  // counts on the saved values being in the refs once this call returns.
  persistPick('speechToText', { enabled, fallback, selectedSttEngine, selectedStandaloneModel, selectedKsrvModel })
  // A saved `fallback` may still carry a key that its type doesn't name. It is cut out here and
  // passed to loadKey at the end of the set-up. `fallback` is replaced only if there was one, so
  // an ordinary start writes nothing.
  const { apiKey: oldKey, ...endpoint } = fallback.value as typeof fallback.value & { apiKey?: unknown }
  if (oldKey !== undefined) fallback.value = endpoint
  const { apiKey, keyForRequest, load: loadKey } = useEndpointKey('speech-to-text', () => fallback.value.baseUrl)

  // A count and not a flag, because two preparations may overlap: when the first of two ends it
  // goes from 2 to 1, and preparingStt stays true.
  const preparing = ref(0)
  const isStandaloneModelPresent = ref(false)

  const isWhisperAvailable = computed(
    () => !productMode.isVoriduModeSelected && backends.find('karvex-backend')?.isSetUp === true,
  )
  const isStandaloneAvailable = computed(() => backends.find('whisper-backend')?.isSetUp === true)
  // The switch alone isn't enough: an address of blanks only counts as none.
  const isExternalAvailable = computed(() => fallback.value.enabled && fallback.value.baseUrl.trim() !== '')
  // The record holds the refs themselves, and only the picked one is read. A computed that calls
  // this therefore depends on that one engine and not on all three.
  const isUsable = (engine: SttEngine) =>
    ({ whisper: isWhisperAvailable, standalone: isStandaloneAvailable, external: isExternalAvailable })[engine].value

  /** Until the services are known, none is missing. One that hasn't reported yet isn't listed. */
  const isLookedFor = computed(
    () => (backends.find('whisper-backend')?.status ?? 'uninitializedStatus') === 'uninitializedStatus',
  )

  /** Also an endpoint without an address yet: its field must be reachable. */
  const offeredSttEngines = computed<SttEngine[]>(() => [
    ...(canHave('karvex-backend') ? (['whisper'] as const) : []),
    'standalone',
    ...(fallback.value.enabled ? (['external'] as const) : []),
  ])
  // A standalone service without its model ranks below a usable endpoint, as it would need a
  // download first. With no Whisper on the model server, the standalone service set up, its model
  // absent and an endpoint filled in, this gives 'external'; once the model is present,
  // 'standalone'. The last `!` holds because 'standalone' is in the offered list in any case.
  const preferredSttEngine = computed<SttEngine>(() => {
    if (isWhisperAvailable.value) return 'whisper'
    if (isStandaloneAvailable.value && isStandaloneModelPresent.value) return 'standalone'
    if (isExternalAvailable.value) return 'external'
    return isStandaloneAvailable.value ? 'standalone' : offeredSttEngines.value[0]!
  })
  // Looks at set-up only, not at models: a chosen standalone engine stays in use while its model
  // is missing, so that ensureStandaloneReady can ask for it. If nothing is usable, the result can
  // be an engine that isn't available.
  const effectiveSttEngine = computed(() =>
    isUsable(selectedSttEngine.value) ? selectedSttEngine.value : preferredSttEngine.value,
  )

  // Unlike effectiveSttEngine, which leaves the choice as it is, this overwrites it. Someone who
  // chose 'external' and then switches the endpoint off gets the preferred engine, and switching
  // it on again doesn't bring the old choice back.
  watch(
    [offeredSttEngines, selectedSttEngine],
    ([offered, selected]) => {
      if (!offered.includes(selected)) selectedSttEngine.value = preferredSttEngine.value
    },
    { immediate: true },
  )

  watch(
    [isStandaloneAvailable, selectedStandaloneModel],
    async ([isInstalled, model]) => {
      // The check takes time, and its answer may belong to an older selection. If the user goes
      // from model A to B while A is being looked up, the late answer for A is dropped and can't
      // overwrite that for B.
      const isCurrent = () => isInstalled === isStandaloneAvailable.value && model === selectedStandaloneModel.value
      // A check that fails counts as "not present", so the engine ranks lower instead of the
      // watcher rejecting.
      const isPresent = isInstalled && (await models.checkTranscriptionModelExists(model).catch(() => false))
      if (isCurrent()) isStandaloneModelPresent.value = isPresent
    },
    { immediate: true },
  )

  /** Answers whether the user was asked. */
  async function ensureModel(repo: string): Promise<boolean> {
    const missing: DownloadModelParam[] = await models.getMissingTranscriptionModel(repo)
    if (missing.length === 0) return false
    await requestDownload(missing)
    return true
  }

  // The count goes down in `finally`, so a failed start or a rejected download doesn't leave the
  // window preparing forever. The error itself goes on to the caller.
  async function prepare(work: () => Promise<boolean>): Promise<SttReadyResult> {
    preparing.value += 1
    try {
      return { downloadPrompted: await work() }
    } finally {
      preparing.value -= 1
    }
  }

  const isRunning = () => backends.find('whisper-backend')?.status === 'running'

  const ensureWhisperReady = () =>
    prepare(async () => {
      if (!backends.find('karvex-backend')?.isSetUp) {
        // Nothing is started here: resolveTranscription finds no local address and takes the
        // endpoint.
        if (isExternalAvailable.value) return false
        throw new Error(t('SPEECH_STT_NEEDS_KARVEX'))
      }
      const downloadPrompted = await ensureModel(selectedKsrvModel.value)
      // Also a server that runs: it may serve another model, or on another device.
      await backends.startTranscriptionServer(selectedKsrvModel.value)
      return downloadPrompted
    })

  // With an endpoint at hand a failed start is only logged, since resolveTranscription can turn to
  // the endpoint. Without one, startSpeechService throws, and the caller learns of it before
  // anybody speaks.
  const ensureStandaloneReady = () =>
    prepare(async () => {
      if (!isStandaloneAvailable.value) throw new Error(t('SPEECH_STT_NEEDS_STANDALONE'))
      // Read once, as the selection may change during the waits below.
      const model = selectedStandaloneModel.value
      const downloadPrompted = await ensureModel(model)
      // Whoever can't be written down shouldn't begin to speak.
      if (isExternalAvailable.value) await ensureStandaloneServerRunning()
      else await startSpeechService('whisper-backend', 'SPEECH_STT_START_FAILED', 'inference/stt-unavailable')
      // The watcher above runs again only when set-up or selection changes, not when a model
      // arrives, so its presence is noted here. If another model was picked meanwhile, the watcher
      // has looked for that one itself.
      if (model === selectedStandaloneModel.value) isStandaloneModelPresent.value = true
      return downloadPrompted
    })

  /** Asks nothing: what is missing stays missing. */
  async function ensureTranscriptionServerRunning(): Promise<void> {
    if (effectiveSttEngine.value === 'external' || !backends.find('karvex-backend')?.isSetUp) return
    // A failure of this check reaches the caller, while a failed start below is only logged.
    if (!(await models.checkTranscriptionModelExists(selectedKsrvModel.value))) return
    await backends
      .startTranscriptionServer(selectedKsrvModel.value)
      .catch((error: unknown) => console.error('Failed to ensure transcription server is running:', error))
  }

  /** Asks nothing, and never fails. */
  async function ensureStandaloneServerRunning(): Promise<void> {
    if (!isStandaloneAvailable.value) return
    try {
      if (!(await models.checkTranscriptionModelExists(selectedStandaloneModel.value))) return
      // The service is started without naming a model; standaloneEndpoint sends the model along
      // instead. So a running service is left alone, even after another model was selected.
      if (!isRunning()) await backends.startService('whisper-backend')
    } catch (error) {
      console.error('Failed to ensure the standalone Whisper sidecar is running:', error)
    }
  }

  /** Where the next clip goes. The external endpoint also stands in for a local engine that isn't up. */
  async function resolveTranscription(): Promise<TranscriptionEndpoint | null> {
    // Starts nothing and only looks at what is up. Callers that want a server started do so first
    // and then ask again, as transcribeOnce does.
    const engine = effectiveSttEngine.value
    const local =
      engine === 'standalone' ? await standaloneEndpoint() : engine === 'whisper' ? await ksrvEndpoint() : null
    if (local) return local
    if (!isExternalAvailable.value) return null
    const { baseUrl, model } = fallback.value
    return { baseURL: withScheme(baseUrl.trim()), model: model.trim() || 'whisper-1', apiKey: keyForRequest() }
  }

  async function standaloneEndpoint(): Promise<TranscriptionEndpoint | null> {
    const model = selectedStandaloneModel.value
    // The model is looked up only if the service runs. A failed lookup gives null rather than an
    // error, which leaves the way to the external endpoint open.
    const isPresent = isRunning() && (await models.checkTranscriptionModelExists(model).catch(() => false))
    const baseUrl = isStandaloneAvailable.value && backends.find('whisper-backend')?.baseUrl
    if (!isPresent || !baseUrl) return null
    const token = await hostApi.getBackendAuthToken('whisper-backend')
    // One slash at the end is dropped first, so an address with or without it ends in a single
    // '/v1'.
    return { baseURL: `${baseUrl.replace(/\/$/, '')}/v1`, model, apiKey: token, tellsProgress: true }
  }

  async function ksrvEndpoint(): Promise<TranscriptionEndpoint | null> {
    const baseURL = await backends.getTranscriptionServerUrl()
    // The server is given the repo name without slashes: 'Karvex/whisper-base-int8-kx' becomes
    // 'Karvex---whisper-base-int8-kx'.
    return baseURL ? { baseURL, model: selectedKsrvModel.value.replaceAll('/', '---'), apiKey: '' } : null
  }

  // Leaves `enabled` and the endpoint as they are. The engine becomes 'whisper' where the model
  // server can be had, otherwise 'standalone'.
  function resetToDefaults(): void {
    selectedStandaloneModel.value = DEFAULT_STANDALONE_MODEL
    selectedKsrvModel.value = DEFAULT_KSRV_MODEL
    selectedSttEngine.value = offeredSttEngines.value[0]!
  }

  /** Once set-up is out of the way. Starts nothing and asks nothing. */
  async function initialize(): Promise<void> {
    if (productMode.isVoriduModeSelected) enabled.value = false
    // The other engines don't need what is looked for here.
    if (!enabled.value || effectiveSttEngine.value !== 'whisper') return
    // Switches speech input off before telling why, so the notice describes what already holds.
    const giveUp = (tell: () => void) => {
      enabled.value = false
      tell()
    }
    try {
      // Reached although the engine in use is 'whisper': when nothing is usable,
      // preferredSttEngine ends at the first one offered, which may be 'whisper' without its
      // server.
      if (!isWhisperAvailable.value) return giveUp(() => toast.warning(t('SPEECH_STT_OFF_NO_KARVEX')))
      if (!(await models.checkTranscriptionModelExists(selectedKsrvModel.value)))
        giveUp(() => toast.warning(t('SPEECH_STT_OFF_NO_MODEL')))
    } catch (error) {
      giveUp(() => toast.error(t('SPEECH_STT_OFF', { error: explain(error) })))
    }
  }

  // Not awaited, since the set-up of a store has to return its members at once. The key may
  // therefore arrive a little after the store is first used.
  void loadKey(oldKey)

  return {
    enabled,
    selectedSttEngine,
    selectedStandaloneModel,
    selectedKsrvModel,
    fallback,
    apiKey,
    preparingStt: computed(() => preparing.value > 0),
    isWhisperAvailable,
    isStandaloneAvailable,
    isExternalAvailable,
    available: computed(() => isWhisperAvailable.value || isStandaloneAvailable.value || isExternalAvailable.value),
    isLookedFor,
    offeredSttEngines,
    preferredSttEngine,
    effectiveSttEngine,
    ensureWhisperReady,
    ensureStandaloneReady,
    ensureTranscriptionServerRunning,
    ensureStandaloneServerRunning,
    resolveTranscription,
    resetToDefaults,
    initialize,
  }
})
