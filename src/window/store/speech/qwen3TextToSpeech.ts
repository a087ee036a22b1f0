/**
 * Speaks through the Qwen3 service, with its preset speakers or the user's own voices. A saved voice is reproduced by cloning
 * its recording (common/lib/speech/savedVoices.ts).
 */
import { defineStore } from 'pinia'
import { computed, ref } from 'vue'
import {
  QWEN3_TTS_LANGUAGES,
  QWEN3_TTS_SPEAKERS,
  type Qwen3TtsLanguage,
  type Qwen3TtsSpeakerId,
  type Qwen3TtsSynthesisMode,
} from '../../../common/lib/speech/qwen3Voices.ts'
import {
  findVoice,
  isSameName,
  nameKey,
  resolveTtsSpeakerLabel,
  seedForVoice,
  stableVoiceSeed,
  voicePreviewFileName,
  voicePreviewSentence,
  type Qwen3TtsSavedVoice,
} from '../../../common/lib/speech/savedVoices.ts'
import { QWEN3_TTS_MODEL_REPOS } from '../../../common/lib/speech/speechModels.ts'
import type { SpeechVoiceSelection } from '../../../common/types/asks.ts'
import { demandSuccess } from '../../lib/answers.ts'
import type { OnProgress } from '../../lib/speech/followProgress.ts'
import { createQwen3Client, type Qwen3TtsSynthesizeResult } from '../../lib/speech/qwen3Client.ts'
import { isDemoModeActive } from '../../lib/storage/demoAwareStorage.ts'
import { t } from '../../lib/texts.ts'
import { until } from '../../lib/whenever.ts'
import { useBackendServices } from '../backendServices.ts'
import { useModels } from '../models/models.ts'
import { makeFileBackedPreference } from '../preferences/fileBackedPreference.ts'
import { toast } from '../toast.ts'
import { fetchVoiceModels } from './fetchVoiceModels.ts'
import { startSpeechService } from './startSpeechService.ts'

const SERVICE = 'qwen3-tts-backend'
const SECTION = 'qwen3TextToSpeech'

interface Qwen3TtsRequest {
  text: string
  language?: string
  speaker?: string
  /** A description, or a hint on the style. */
  instruct?: string
  mode?: Qwen3TtsSynthesisMode
  /** A saved voice; goes before mode, description and language. */
  voiceName?: string
  /** Goes before the one that a voice or a description implies. */
  seed?: number
  /** Draws a new speaker instead of reproducing the saved voice in play. */
  designNewVoice?: boolean
}

export const useQwen3TextToSpeech = defineStore(SECTION, () => {
  const backends = useBackendServices()
  const models = useModels()

  const defaultSpeaker = ref<Qwen3TtsSpeakerId>('Ryan')
  const defaultLanguage = ref<Qwen3TtsLanguage>('Auto')
  const defaultMode = ref<Qwen3TtsSynthesisMode>('custom_voice')
  const defaultInstruct = ref('')
  /** Empty while a preset speaker is chosen. */
  const defaultVoiceName = ref('')
  const savedVoices = ref<Qwen3TtsSavedVoice[]>([])
  const { init } = makeFileBackedPreference({
    section: SECTION,
    refs: { defaultSpeaker, defaultLanguage, defaultMode, defaultInstruct, defaultVoiceName, savedVoices },
    entryName: (voice) => nameKey((voice as Qwen3TtsSavedVoice).name),
    legacyKey: SECTION,
  })

  const madeHere = new Set<string>()

  const service = computed(() => backends.find(SERVICE))
  const isBackendSetUp = computed(() => service.value?.isSetUp === true)
  const resolveVoice = (name: string) => findVoice(savedVoices.value, name)
  const client = createQwen3Client(() => service.value?.baseUrl.replace(/\/$/, ''), modelRepoForMode)

  /** Right after the start it may still be looked for, or not be listed yet. */
  async function demandBackend(): Promise<void> {
    await until(() => (service.value?.status ?? 'uninitializedStatus') !== 'uninitializedStatus')
    if (!isBackendSetUp.value) throw new Error(t('SPEECH_TTS_NOT_INSTALLED'))
  }

  async function ensureBackendRunning(): Promise<void> {
    await demandBackend()
    await startSpeechService(SERVICE, 'SPEECH_TTS_START_FAILED', 'inference/tts-failed')
  }

  const isModelInstalled = (mode = defaultMode.value) => models.checkQwenTtsModelExists(modelRepoForMode(mode))

  /** Without the service its gigabytes would be of no use. */
  async function ensureModelInstalled(mode = defaultMode.value): Promise<void> {
    await demandBackend()
    const missing = await models.getMissingQwenTtsModels([modelRepoForMode(mode)])
    if (missing.length === 0) return
    await fetchVoiceModels(missing, t('SPEECH_TTS_DOWNLOAD_CANCELLED'))
    await restartForDownloadedModel()
  }

  /** The service learns its models only when it starts. */
  async function restartForDownloadedModel(): Promise<void> {
    if (service.value?.status !== 'running') return
    await backends.stopService(SERVICE)
    await backends.startService(SERVICE)
  }

  const isModelLoaded = async (mode = defaultMode.value) =>
    isBackendSetUp.value && service.value?.status === 'running' && client.isModelLoaded(mode)

  async function ensureModelLoaded(mode = defaultMode.value): Promise<void> {
    await ensureModelInstalled(mode)
    await ensureBackendRunning()
    await client.load(mode)
  }

  /** Which voice speaks, and what it is made from in the end. */
  function planFor(request: Omit<Qwen3TtsRequest, 'text'>) {
    const named = request.voiceName ? demandVoice(request.voiceName) : undefined
    const mode = named ? 'voice_design' : (request.mode ?? defaultMode.value)
    const isDesigned = mode === 'voice_design'
    // The voice that is chosen in the settings counts, whatever description came along.
    const voice = named ?? (isDesigned && defaultVoiceName.value ? resolveVoice(defaultVoiceName.value) : undefined)
    const clonedFile = isDesigned && !request.designNewVoice ? voice?.previewFilePath : undefined
    const finalMode: Qwen3TtsSynthesisMode = clonedFile ? 'voice_clone' : mode
    return { named, mode, isDesigned, voice, clonedFile, finalMode }
  }

  async function synthesize(
    request: Qwen3TtsRequest,
    signal?: AbortSignal,
    onProgress?: OnProgress,
  ): Promise<Qwen3TtsSynthesizeResult> {
    const { text, speaker } = request
    const { named, mode, isDesigned, voice, clonedFile, finalMode } = planFor(request)
    const instruct = named?.instruct ?? request.instruct ?? (isDesigned ? defaultInstruct.value : undefined)
    const label = resolveTtsSpeakerLabel({
      mode,
      voiceName: request.voiceName || (isDesigned ? defaultVoiceName.value : ''),
      instruct,
      savedVoices: savedVoices.value,
      speaker,
      defaultSpeaker: defaultSpeaker.value,
    })
    const impliedSeed = () => (voice ? seedForVoice(voice) : instruct ? stableVoiceSeed('', instruct) : undefined)

    await ensureModelInstalled(finalMode)
    await ensureBackendRunning()
    const body = {
      text,
      language: named?.language ?? request.language ?? defaultLanguage.value,
      speaker: label,
      mode: finalMode,
      instruct,
      seed: isDesigned ? (request.seed ?? impliedSeed()) : undefined,
      ...(voice &&
        clonedFile && {
          refAudioPath: clonedFile,
          refText: voice.previewText ?? voicePreviewSentence(voice.name),
        }),
    }
    return { ...(await client.synthesize(body, signal, onProgress)), speaker: label }
  }

  function demandVoice(name: string): Qwen3TtsSavedVoice {
    const voice = name.trim() ? resolveVoice(name) : undefined
    if (!voice) throw new Error(t('SPEECH_NO_SUCH_VOICE', { name }))
    return voice
  }

  /**
   * Writes a voice's recording and answers its path. It may only go over the voice's own: names without Latin letters share
   * one file name, and a visitor of a Shared Use station has the owner's voices before him.
   */
  async function savePreview(name: string, audioBase64: string): Promise<string> {
    const fileName = voicePreviewFileName(name)
    const isAnothers = savedVoices.value.some(
      (voice) => !isSameName(voice.name, name) && voice.previewFilePath?.endsWith(fileName),
    )
    const overwrite = !isAnothers && !isDemoModeActive()
    const answer = await hostApi.saveGeneratedAudio(audioBase64, fileName, { overwrite })
    const { filePath } = demandSuccess(answer, 'The recording was not saved')
    madeHere.add(filePath)
    return filePath
  }

  /** Once no voice has it any more. A visitor removes only what he has made. */
  async function removePreview(path: string | undefined): Promise<void> {
    const isInUse = savedVoices.value.some(({ previewFilePath }) => previewFilePath === path)
    if (path && !isInUse && (madeHere.has(path) || !isDemoModeActive())) await deletePreview(path)
  }

  /** A name that is taken, in whatever letter case, keeps its place in the list. */
  function saveVoice(voice: Qwen3TtsSavedVoice): void {
    const [name, instruct] = [voice.name.trim(), voice.instruct.trim()]
    if (!name || !instruct) return
    const existing = resolveVoice(name)
    const isSameDescription = existing?.instruct.trim() === instruct
    const saved: Qwen3TtsSavedVoice = {
      name,
      instruct,
      ...(voice.language && { language: voice.language }),
      seed: voice.seed ?? (existing && isSameDescription ? seedForVoice(existing) : stableVoiceSeed(name, instruct)),
      ...recordingOf(voice.previewFilePath ? voice : existing),
    }
    savedVoices.value = existing
      ? savedVoices.value.map((held) => (held === existing ? saved : held))
      : [...savedVoices.value, saved]
    if (isSameName(defaultVoiceName.value, name)) defaultInstruct.value = instruct
    void removePreview(existing?.previewFilePath)
  }

  async function deleteVoice(name: string): Promise<void> {
    const removed = savedVoices.value.filter((voice) => isSameName(voice.name, name))
    savedVoices.value = savedVoices.value.filter((voice) => !removed.includes(voice))
    if (isSameName(defaultVoiceName.value, name)) defaultVoiceName.value = ''
    for (const { previewFilePath } of removed) await removePreview(previewFilePath)
  }

  function applySavedVoice(name: string): boolean {
    const voice = resolveVoice(name)
    if (!voice) return false
    defaultMode.value = 'voice_design'
    defaultInstruct.value = voice.instruct
    defaultVoiceName.value = voice.name
    if (voice.language) defaultLanguage.value = voice.language
    return true
  }

  function applyPresetSpeaker(speaker: Qwen3TtsSpeakerId): void {
    defaultMode.value = 'custom_voice'
    defaultSpeaker.value = speaker
    defaultVoiceName.value = ''
  }

  /** On the wish of a model, when the user has asked it to. */
  function applyUserVoicePreference(wish: Pick<SpeechVoiceSelection, 'speaker' | 'language' | 'mode'>): void {
    const speaker = QWEN3_TTS_SPEAKERS.find(({ id }) => id === wish.speaker)
    defaultSpeaker.value = speaker?.id ?? defaultSpeaker.value
    defaultLanguage.value = QWEN3_TTS_LANGUAGES.find((name) => name === wish.language) ?? defaultLanguage.value
    defaultMode.value = wish.mode ?? defaultMode.value
    if (wish.mode === 'custom_voice') defaultVoiceName.value = ''
    toast.success(t('SPEECH_VOICE_REMEMBERED'))
  }

  /** The saved voices stay. */
  function resetToDefaults(): void {
    applyPresetSpeaker('Ryan')
    defaultLanguage.value = 'Auto'
    defaultInstruct.value = ''
  }

  return {
    defaultSpeaker,
    defaultLanguage,
    defaultMode,
    defaultInstruct,
    defaultVoiceName,
    savedVoices,
    isBackendSetUp,
    init,
    isModelInstalled,
    ensureModelInstalled,
    restartForDownloadedModel,
    isModelLoaded,
    ensureModelLoaded,
    /** Its model is the one that speaks. A saved voice is a description, but mostly spoken from its recording. */
    modeFor: (voice: Omit<Qwen3TtsRequest, 'text'> = {}) => planFor(voice).finalMode,
    synthesize,
    resolveVoice,
    savePreview,
    saveVoice,
    deleteVoice,
    applySavedVoice,
    applyPresetSpeaker,
    applyUserVoicePreference,
    resetToDefaults,
  }
})

export function modelRepoForMode(mode: Qwen3TtsSynthesisMode): string {
  const { customVoice, voiceDesign, voiceClone } = QWEN3_TTS_MODEL_REPOS
  return { custom_voice: customVoice, voice_design: voiceDesign, voice_clone: voiceClone }[mode]
}

/** The words belong to the file. */
function recordingOf(voice: Qwen3TtsSavedVoice | undefined): Partial<Qwen3TtsSavedVoice> {
  const { previewFilePath, previewText } = voice ?? {}
  return { ...(previewFilePath && { previewFilePath }), ...(previewFilePath && previewText && { previewText }) }
}

/** The voice is gone either way. */
async function deletePreview(path: string): Promise<void> {
  const answer = await hostApi.deleteGeneratedAudio(path).catch((error: unknown) => ({ success: false, error }))
  if (!answer.success) console.warn(`Could not delete voice preview ${path}:`, 'error' in answer && answer.error)
}
