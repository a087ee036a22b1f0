/**
 * The microphone as the prompt uses it: in a chat, what is said becomes the prompt; with the preset that writes down speech,
 * it becomes an exchange of its own.
 */
import { watch } from 'vue'
import { explain } from '../../lib/codedTexts.ts'
import { isElsewhere } from '../../lib/page/keepFocus.ts'
import { t } from '../../lib/texts.ts'
import { whenever } from '../../lib/whenever.ts'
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
  recorder.registerTranscriptionCallback((text) => {
    if (isPromptLocked()) return
    // Whoever has gone to another mode meanwhile finds it on the way back.
    whenever(
      () => prompt.currentMode === 'chat' && !isTranscriptionPreset(),
      () => {
        if (isAtMicrophone() || !isElsewhere()) document.getElementById('prompt-input')?.focus()
        prompt.injectPromptText(text)
        useSpeechIO().pendingVoiceTurn = true
      },
    )
  })
  recorder.registerRecordingCompleteHandler((wav) => transcribeDirect(wav, t('SPEECH_RECORDING'), conversationKey))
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
  watch(placeOfButton, () => recorder.leaveRecording())
}

const isAtMicrophone = () => document.activeElement?.id === 'microphone-button'

/** Once it has changed, the button that would end a recording is gone. */
function placeOfButton(): string {
  return `${usePromptStore().currentMode} ${isTranscriptionPreset()}`
}
