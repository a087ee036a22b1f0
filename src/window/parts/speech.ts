/*
 * Adds speech to the window: recording into the prompt, the camera, reading answers aloud, and the
 * audio mode. `start` waits for the two text-to-speech stores, then sets the recorder and the
 * reading aloud going, and hands out the three stores that others ask for.
 */
import CameraButton from '../components/speech/CameraButton.vue'
import CameraDialog from '../components/speech/CameraDialog.vue'
import MicrophoneButton from '../components/speech/MicrophoneButton.vue'
import { readAnswersAloud } from '../components/speech/readAloud.ts'
import RecordingSurface from '../components/speech/RecordingSurface.vue'
import SettingsAudio from '../components/speech/SettingsAudio.vue'
import SpeakButton from '../components/speech/SpeakButton.vue'
import UnwrittenRecordings from '../components/speech/UnwrittenRecordings.vue'
import english from '../i18n/speech/en-US.json'
import { useGlobalSetup } from '../store/globalSetup.ts'
import { answerAloud } from '../store/speech/directSpeech.ts'
import { followRecorder, recallRecordings } from '../store/speech/promptRecording.ts'
import { useQwen3TextToSpeech } from '../store/speech/qwen3TextToSpeech.ts'
import { useSpeechIO } from '../store/speech/speechIO.ts'
import { speechSetup } from '../store/speech/speechSetup.ts'
import { useTextToSpeech } from '../store/speech/textToSpeech.ts'
import Chat from '../views/chat/Chat.vue'
import type { Part } from './part.ts'

export { english }
export const part: Part = {
  async start() {
    // The two don't wait for each other, but a rejection of either fails the part, and nothing
    // below runs.
    await Promise.all([useTextToSpeech().init(), useQwen3TextToSpeech().init()])
    const speech = useSpeechIO()
    followRecorder()
    // Not awaited, so the part is there without waiting for old recordings.
    void recallRecordings()
    readAnswersAloud()
    // The same object is initialized here and handed out below. In any other loading state than
    // `running`, this leaves initializing to set-up. The check isn't awaited, so others may get
    // the store before it has ended.
    const setup = speechSetup()
    // Set-up asks for it when it closes, which is long ago.
    if (useGlobalSetup().loadingState === 'running') void setup.initialize()
    // `whenThere` looks for these three names in this part; were one left out, it would throw even
    // after a successful load.
    return { speech, speechSetup: setup, directSpeech: { answerAloud } }
  },
  // It shares the chat's instance: both show the conversation.
  views: { audio: { component: Chat, key: 'chat' } },
  settings: { audio: SettingsAudio },
  places: {
    overlays: [CameraDialog],
    promptNotes: [UnwrittenRecordings],
    promptTools: [CameraButton, MicrophoneButton],
    recording: [RecordingSurface],
    answerActions: [SpeakButton],
  },
}
