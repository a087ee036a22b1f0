/**
 * The microphone as the prompt uses it: in a chat, what is said is written into the prompt; with the preset that writes down speech,
 * it becomes an exchange of its own.
 */
import { nextTick, ref, watch, type Ref } from 'vue'
import { explain } from '../../lib/codedTexts.ts'
import { isElsewhere } from '../../lib/page/keepFocus.ts'
import { typeIn } from '../../lib/page/typeOver.ts'
import { fitIn } from '../../lib/speech/fitIn.ts'
import { forgetClip, keepClip, readKeptClips, type KeptClip } from '../../lib/speech/keptClips.ts'
import { t } from '../../lib/texts.ts'
import { until } from '../../lib/whenever.ts'
import { useConversations } from '../chat/conversations.ts'
import { useErrors } from '../errors.ts'
import { usePresets } from '../presets.ts'
import { usePromptStore } from '../prompt.ts'
import { useDraft } from '../prompt/draft.ts'
import { useDemoMode } from '../sharedUse/demoMode.ts'
import { isPromptLocked } from '../sharedUse/lock.ts'
import { toast } from '../toast.ts'
import { useAudioRecorder } from './audioRecorder.ts'
import { transcribeDirect } from './directSpeech.ts'
import { useSpeechIO } from './speechIO.ts'
import { RETRY_MS, useTranscription } from './transcription.ts'

/** Whoever pauses as long has ended his word. */
const TYPING_PAUSE_MS = 2000

/** The conversation that was open when the user began to speak. */
let conversationKey = ''

function isTranscriptionPreset(): boolean {
  const preset = usePresets().activePreset
  return preset?.type === 'chat' && preset.sttPreset === true
}

/** What a click on the microphone does. */
export async function toggleRecording(): Promise<void> {
  const recorder = useAudioRecorder()
  const speech = useSpeechIO()
  if (useDemoMode().triggerFirstTimeHelp('microphone-button')) return
  if (recorder.isRecording) return recorder.stopRecording()
  if (!speech.transcriptionAvailable) return
  // The microphone would hear it.
  speech.stopSpeaking()
  conversationKey = useConversations().activeKey
  const began = placeOfButton()
  try {
    const { downloadPrompted } = await speech.readyTranscriptionForInput()
    // The user has answered a question meanwhile, and isn't speaking.
    if (downloadPrompted) toast.success(t('SPEECH_STT_DOWNLOADED'))
    else if (placeOfButton() === began) await recorder.startRecording({ manualStopOnly: isTranscriptionPreset() })
  } catch (failure) {
    useErrors().report(failure, {
      category: 'inference',
      code: 'inference/stt-unavailable',
      userMessage: failure ? explain(failure) : t('SPEECH_STT_UNAVAILABLE'),
    })
  }
}

/** Once for the life of the window. */
export function followRecorder(): void {
  const recorder = useAudioRecorder()
  const prompt = usePromptStore()
  const isTyping = followTyping()
  recorder.registerTranscriptionCallback(async (text) => {
    if (isPromptLocked()) return
    // Whoever has gone to another mode meanwhile finds it on the way back, and whoever types on can end his sentence.
    await until(() => prompt.currentMode === 'chat' && !isTranscriptionPreset() && !isTyping.value)
    // Who speaks on stops with the button that he has just pressed.
    if (!recorder.isRecording && (isAtMicrophone() || !isElsewhere())) document.getElementById('prompt-input')?.focus()
    insertSaid(text)
    useSpeechIO().pendingVoiceTurn = true
  })
  let lastExchange = Promise.resolve()
  recorder.registerRecordingCompleteHandler(async (wav) => {
    const key = conversationKey
    const clip = await keepClip(wav, 'exchange')
    lastExchange = lastExchange.then(() => writeExchange(clip, key))
    await lastExchange
  })
  watch(
    () => recorder.error,
    (message) => {
      if (!message) return
      const canRetry = recorder.unwritten.length > 0
      useErrors().report(new Error(message), {
        category: 'inference',
        code: 'inference/audio-record-failed',
        userMessage: message,
        ...(canRetry && { surface: 'silent' }),
      })
      if (!canRetry) return
      const action = { label: t('COM_RETRY'), run: () => void recorder.retryTranscription() }
      toast.error(message, { duration: RETRY_MS }, action)
    },
  )
  watch(placeOfButton, () => recorder.leaveRecording())
}

/** What was said before the application ended, and not written down. */
export async function recallRecordings(): Promise<void> {
  useAudioRecorder().addUnwritten(await readKeptClips('prompt'))
  for (const clip of await readKeptClips('exchange')) {
    // The conversation that was open then isn't on the screen any more.
    useTranscription().keepForRetry({
      write: () => writeExchange(clip, useConversations().activeKey),
      forget: () => void forgetClip(clip),
    })
  }
}

function writeExchange(clip: KeptClip, key: string): Promise<void> {
  return transcribeDirect(clip.audio, t('SPEECH_RECORDING'), key, () => void forgetClip(clip))
}

/** Where the caret is, as if it had been typed there. */
function insertSaid(said: string): void {
  const draft = useDraft()
  const field = document.getElementById('prompt-input')
  // What was said before it may have come at the same moment, and not stand in the field yet.
  const caret = field instanceof HTMLTextAreaElement && field.value === draft.text ? field : undefined
  const before = draft.text.slice(0, caret?.selectionStart)
  const after = caret ? draft.text.slice(caret.selectionEnd) : ''
  const fitting = fitIn(said, before, after)
  if (!caret || !typeIn(caret, fitting)) draft.text = before + fitting + after
  void nextTick(() => caret && goBehind(caret, before.length + fitting.length))
}

/** What is said next goes on there, and whoever speaks on reads along. */
function goBehind(field: HTMLTextAreaElement, end: number): void {
  field.setSelectionRange(end, end)
  if (end === field.value.length) field.scrollTop = field.scrollHeight
}

function followTyping(): Readonly<Ref<boolean>> {
  const isTyping = ref(false)
  let pause: ReturnType<typeof setTimeout> | undefined
  document.addEventListener('keydown', ({ target }) => {
    if (!(target instanceof HTMLElement) || target.id !== 'prompt-input') return
    isTyping.value = true
    clearTimeout(pause)
    pause = setTimeout(() => (isTyping.value = false), TYPING_PAUSE_MS)
  })
  return isTyping
}

const isAtMicrophone = () => document.activeElement?.id === 'microphone-button'

/** Once it has changed, the button that would end a recording is gone. */
function placeOfButton(): string {
  return `${usePromptStore().currentMode} ${isTranscriptionPreset()}`
}
