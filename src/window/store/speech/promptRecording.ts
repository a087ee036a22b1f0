/**
 * The microphone as the prompt uses it: in a chat, what is said becomes the prompt; with the preset that writes down speech,
 * it becomes an exchange of its own.
 */
import { computed, watch } from 'vue'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { t } from '../../lib/texts.ts'
import { useConversations } from '../chat/conversations.ts'
import { useErrors } from '../errors.ts'
import { usePresets } from '../presets.ts'
import { usePromptStore } from '../prompt.ts'
import { useDemoMode } from '../sharedUse/demoMode.ts'
import { isPromptLocked } from '../sharedUse/lock.ts'
import { toast } from '../toast.ts'
import { useAudioRecorder } from './audioRecorder.ts'
import { transcribeDirect } from './directSpeech.ts'
import { useSpeechIO } from './speechIO.ts'

/** The conversation that was open when the user began to speak. */
let conversationKey = ''

export function isTranscriptionPreset(): boolean {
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
  conversationKey = useConversations().activeKey
  try {
    const { downloadPrompted } = await speech.readyTranscriptionForInput()
    // The user has answered a question meanwhile, and isn't speaking.
    if (downloadPrompted) toast.success(t('SPEECH_STT_DOWNLOADED'))
    else await recorder.startRecording({ manualStopOnly: isTranscriptionPreset() })
  } catch (failure) {
    useErrors().report(failure, {
      category: 'inference',
      code: 'inference/stt-unavailable',
      userMessage: failure ? extractMessage(failure) : t('SPEECH_STT_UNAVAILABLE'),
    })
  }
}

/** Once for the life of the window. */
export function followRecorder(): void {
  const recorder = useAudioRecorder()
  const prompt = usePromptStore()
  recorder.registerTranscriptionCallback((text) => {
    if (isTranscriptionPreset() || isPromptLocked() || prompt.currentMode !== 'chat') return
    prompt.injectPromptText(text)
    useSpeechIO().pendingVoiceTurn = true
  })
  recorder.registerRecordingCompleteHandler(async (wav) => {
    if (isTranscriptionPreset()) await transcribeDirect(wav, `🎤 ${t('SPEECH_RECORDING')}`, conversationKey)
  })
  watch(
    () => recorder.error,
    (message) => {
      if (message) {
        useErrors().report(new Error(message), {
          category: 'inference',
          code: 'inference/audio-record-failed',
          userMessage: message,
        })
      }
    },
  )
  // The button that would end it has gone.
  const place = computed(() => `${prompt.currentMode} ${isTranscriptionPreset()}`)
  watch(place, () => recorder.discardRecording())
}
