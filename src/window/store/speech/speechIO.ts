/**
 * The one way from every spoken feature to a speech engine. Callers neither know which engine is chosen nor what it needs.
 * What is called "unattended" asks the user nothing and gives nothing when something is missing.
 */
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { createAppError } from '../../../common/lib/appErrors.ts'
import { SPEECHT5_MODEL_NAME } from '../../../common/lib/speech/speechModels.ts'
import { markdownToSpeechText } from '../../../common/lib/speech/speechText.ts'
import type { ChatAskPhase, SpeechClipPayload, SpeechVoiceSelection } from '../../../common/types/asks.ts'
import type { SpeechTurn } from '../../../common/types/lifecycle.ts'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import { demandSuccess } from '../../lib/answers.ts'
import { explain } from '../../lib/codedTexts.ts'
import { cutText } from '../../lib/speech/cutText.ts'
import type { OnProgress } from '../../lib/speech/followProgress.ts'
import { createPlayer } from '../../lib/speech/player.ts'
import { Unreachable } from '../../lib/speech/reach.ts'
import { synthesizeSpeech, toObjectUrl } from '../../lib/speech/speechClient.ts'
import { transcribeAudio, type Waiting } from '../../lib/speech/transcriptionClient.ts'
import { t } from '../../lib/texts.ts'
import { useBackendServices } from '../backendServices.ts'
import { useErrors } from '../errors.ts'
import { requestDownloadConsent } from '../models/consent.ts'
import { useModels } from '../models/models.ts'
import { conversationLabelForTtsFile } from './clipLabel.ts'
import { modelRepoForMode, useQwen3TextToSpeech } from './qwen3TextToSpeech.ts'
import { useSpeechToText, type SttReadyResult } from './speechToText.ts'
import { useTextToSpeech } from './textToSpeech.ts'

/** Callers tell by it that no engine can serve. */
export const NO_TRANSCRIPTION_ENDPOINT = 'Speech To Text is not available (no KSRV server or fallback configured).'

/** Of speech, in letters: nobody wants to wait until all of an answer is made. */
const A_MINUTE = 1000

interface SynthesizeClipRequest {
  text: string
  voice?: SpeechVoiceSelection
  onPhase?(phase: ChatAskPhase): void
  onProgress?: OnProgress
  /** Ends a synthesis that nobody wants any more. */
  signal?: AbortSignal
}

type SpeechModelRef = Pick<DownloadModelParam, 'repo_id' | 'type' | 'backend'>

export const useSpeechIO = defineStore('speechIO', () => {
  const backends = useBackendServices()
  const models = useModels()
  const listening = useSpeechToText()
  const speaking = useTextToSpeech()
  const qwen3 = useQwen3TextToSpeech()

  // ---- speech to text

  async function readyTranscriptionForInput(): Promise<SttReadyResult> {
    const engine = listening.effectiveSttEngine
    if (engine === 'external') return { downloadPrompted: false }
    return engine === 'whisper' ? listening.ensureWhisperReady() : listening.ensureStandaloneReady()
  }

  async function readyTranscriptionUnattended(): Promise<void> {
    if (listening.effectiveSttEngine === 'standalone') await listening.ensureStandaloneServerRunning()
    else await listening.ensureTranscriptionServerRunning()
  }

  async function missingTranscriptionModels(): Promise<DownloadModelParam[]> {
    const { effectiveSttEngine, isWhisperAvailable, isStandaloneAvailable } = listening
    if (effectiveSttEngine === 'whisper' && isWhisperAvailable)
      return models.getMissingTranscriptionModel(listening.selectedKsrvModel)
    if (effectiveSttEngine === 'standalone' && isStandaloneAvailable)
      return models.getMissingTranscriptionModel(listening.selectedStandaloneModel)
    return []
  }

  /** Audio of any format. A service that ended over it is started again, and gets it a second time. */
  async function transcribe(audio: Blob, waiting: Waiting = {}): Promise<{ text: string }> {
    try {
      return await transcribeOnce(audio, waiting)
    } catch (failure) {
      if (!(failure instanceof Unreachable) || waiting.signal?.aborted) throw failure
      // That it has ended comes with the service's record.
      await backends.hydrateFromMain()
      return transcribeOnce(audio, waiting)
    }
  }

  async function transcribeOnce(audio: Blob, waiting: Waiting): Promise<{ text: string }> {
    let endpoint = await listening.resolveTranscription()
    if (!endpoint) {
      // The service may have ended since the user began to speak.
      await readyTranscriptionUnattended()
      endpoint = await listening.resolveTranscription()
    }
    if (!endpoint) throw new Error(NO_TRANSCRIPTION_ENDPOINT)
    return { text: await transcribeAudio(audio, endpoint, waiting) }
  }

  // ---- text to speech

  const synthesizeToolAvailable = computed(() => {
    if (speaking.selectedEngine === 'qwen3') return qwen3.isBackendSetUp
    return speaking.selectedEngine === 'kokoro' ? speaking.isKokoroAvailable : speaking.isExternalAvailable
  })

  async function missingSynthesisModels(): Promise<DownloadModelParam[]> {
    if (speaking.selectedEngine === 'qwen3' && qwen3.isBackendSetUp)
      return models.getMissingQwenTtsModels([modelRepoForMode(qwen3.modeFor())])
    if (speaking.selectedEngine === 'kokoro' && speaking.isKokoroAvailable)
      return models.getMissingSpeechModel(SPEECHT5_MODEL_NAME)
    return []
  }

  /** False: the user has declined. */
  async function installSynthesisModel(): Promise<boolean> {
    const missing = await missingSynthesisModels()
    if (missing.length === 0) return true
    if (!(await requestDownloadConsent(missing))) return false
    if (speaking.selectedEngine === 'qwen3') await qwen3.restartForDownloadedModel()
    return true
  }

  /** May ask for a model. */
  async function synthesizeClip(request: SynthesizeClipRequest): Promise<SpeechClipPayload> {
    if (speaking.selectedEngine === 'qwen3') return synthesizeWithQwen3(request)
    request.onPhase?.('generating')
    const engine = speaking.selectedEngine
    return { ...(await speaking.synthesizeToWav(request.text)), mediaType: 'audio/wav', engine }
  }

  async function synthesizeClipUnattended(request: SynthesizeClipRequest): Promise<SpeechClipPayload | undefined> {
    if (speaking.selectedEngine !== 'qwen3') return synthesizeFast(request)
    const isReady = qwen3.isBackendSetUp && (await qwen3.isModelInstalled(qwen3.modeFor(request.voice)))
    return isReady ? synthesizeWithQwen3(request) : undefined
  }

  async function synthesizeWithQwen3({
    text,
    voice = {},
    onPhase,
    onProgress,
    signal,
  }: SynthesizeClipRequest): Promise<SpeechClipPayload> {
    const { rememberAsDefault, ...wanted } = voice
    if (rememberAsDefault) qwen3.applyUserVoicePreference(voice)
    const mode = qwen3.modeFor(wanted)
    onPhase?.('loading-model')
    if (!(await qwen3.isModelLoaded(mode))) await qwen3.ensureModelLoaded(mode)
    onPhase?.('generating')
    const { audioBase64, mediaType, speaker, ...ran } = await qwen3.synthesize({ text, ...wanted }, signal, onProgress)
    return {
      audioBase64,
      mediaType: mediaType || 'audio/wav',
      voice: speaker,
      engine: 'qwen3',
      mode: ran.mode,
      language: ran.language,
    }
  }

  /** With Kokoro or the endpoint, whatever is chosen: Qwen3 takes too long to load for reading an answer. */
  async function synthesizeFast({ text, onPhase }: SynthesizeClipRequest): Promise<SpeechClipPayload | undefined> {
    onPhase?.('generating')
    if (!speaking.available) return undefined
    await speaking.ensureSpeechServerRunning()
    const endpoint = await speaking.resolveSpeech()
    if (!endpoint) return undefined
    const { dataBase64, mediaType } = await synthesizeSpeech(text, endpoint)
    const engine = speaking.selectedEngine === 'kokoro' ? 'kokoro' : 'external'
    return { audioBase64: dataBase64, mediaType: mediaType || 'audio/wav', voice: endpoint.voice, engine }
  }

  /** The model that each speech tool would ask for at its first use. */
  function speechToolModels(): { synthesizeTextToSpeech?: SpeechModelRef; transcribeAudio?: SpeechModelRef } {
    const { effectiveSttEngine, selectedKsrvModel, selectedStandaloneModel } = listening
    const heard = { whisper: selectedKsrvModel, standalone: selectedStandaloneModel, external: undefined }
    const spoken = { qwen3: modelRepoForMode(qwen3.modeFor()), kokoro: SPEECHT5_MODEL_NAME, external: undefined }
    const reference = (repo: string | undefined, type: string) =>
      repo ? { repo_id: repo, type, backend: 'karvex' as const } : undefined
    return {
      synthesizeTextToSpeech: reference(spoken[speaking.selectedEngine], 'TTS'),
      transcribeAudio: reference(heard[effectiveSttEngine], 'STT'),
    }
  }

  /** Answers the file's path. */
  async function saveSpeechClip(
    audioBase64: string,
    suggestedName: string,
    options?: { overwrite?: boolean },
  ): Promise<string> {
    return demandSuccess(
      await hostApi.saveGeneratedAudio(audioBase64, suggestedName, options),
      'The clip was not saved',
    ).filePath
  }

  // ---- turns without a language model

  const underWay = shallowRef<{ turn: SpeechTurn }[]>([])

  /** Only the window knows of it: until it is done, who closes the window is asked first. */
  async function followTurn<Result>(turn: SpeechTurn, run: () => Promise<Result>): Promise<Result> {
    const own = { turn }
    underWay.value = [...underWay.value, own]
    try {
      return await run()
    } finally {
      underWay.value = underWay.value.filter((other) => other !== own)
    }
  }

  // ---- reading answers aloud

  const isSpeaking = ref(false)
  /** Set by the microphone's recorder. */
  const isRecording = ref(false)
  const preparingSpeech = ref(false)
  const speakingMessageId = ref<string>()
  /** The prompt was spoken, so its answer may be. Set by the microphone, cleared by whoever reads the answer. */
  const pendingVoiceTurn = ref(false)
  const player = createPlayer(() => goOn())
  let goOn = () => {}
  /** What comes for an older one has been stopped, or replaced. */
  let generation = 0

  async function speak(markdown: string, messageId?: string): Promise<void> {
    const text = markdownToSpeechText(markdown).trim()
    if (!text || preparingSpeech.value) return
    stopSpeaking()
    const mine = generation
    preparingSpeech.value = true
    speakingMessageId.value = messageId
    const [first, ...others] = cutText(text, A_MINUTE)
    await playPiece(makeSpeech(first!), others, mine)
  }

  /** While it is heard, the next one is made. Settles when it is heard. */
  async function playPiece(made: Promise<SpeechClipPayload>, others: string[], mine: number): Promise<void> {
    try {
      const { audioBase64, mediaType } = await made
      if (mine !== generation) return
      const [following, ...rest] = others
      const next = following === undefined ? undefined : makeSpeech(following)
      // Told when it is its turn.
      next?.catch(() => {})
      goOn = () => (next ? void playPiece(next, rest, mine) : stopSpeaking())
      isSpeaking.value = true
      await player.play(toObjectUrl({ dataBase64: audioBase64, mediaType }))
      if (mine === generation) preparingSpeech.value = false
    } catch (failure) {
      if (mine !== generation) return
      stopSpeaking()
      useErrors().report(failure, {
        category: 'inference',
        code: 'inference/tts-failed',
        userMessage: t('SPEECH_PLAY_FAILED', { error: explain(failure) }),
      })
    }
  }

  async function makeSpeech(text: string): Promise<SpeechClipPayload> {
    const clip = await synthesizeFast({ text })
    if (clip) return clip
    throw createAppError({
      category: 'inference',
      code: 'inference/tts-unavailable',
      userMessage: t('SPEECH_TTS_UNAVAILABLE'),
    })
  }

  function stopSpeaking(): void {
    generation += 1
    preparingSpeech.value = false
    isSpeaking.value = false
    speakingMessageId.value = undefined
    player.stop()
  }

  return {
    transcriptionAvailable: computed(() => listening.available),
    preparingStt: computed(() => listening.preparingStt),
    readyTranscriptionForInput,
    readyTranscriptionUnattended,
    missingTranscriptionModels,
    transcribe,

    synthesizeToolAvailable,
    synthesisModelMissing: async () => (await missingSynthesisModels()).length > 0,
    installSynthesisModel,
    synthesizeClip,
    synthesizeClipUnattended,
    speechToolModels,
    saveSpeechClip,
    conversationLabelForTtsFile,

    turns: computed(() => underWay.value.map(({ turn }) => turn)),
    followTurn,

    speakRepliesAvailable: computed(() => speaking.available),
    isSpeaking,
    isRecording,
    /** Somebody speaks, or listens. */
    isTalking: computed(() => isRecording.value || isSpeaking.value),
    preparingSpeech,
    speakingMessageId,
    pendingVoiceTurn,
    speak,
    stopSpeaking,
  }
})
