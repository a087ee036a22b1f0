import { computed, reactive } from 'vue'
import type { BackendServiceName } from '../../../common/types/services.ts'
import { useSpeechToText } from './speechToText.ts'
import { useTextToSpeech, type TtsEngine } from './textToSpeech.ts'

/** The service of each engine that speaks on this computer. */
const SPEAKING_SERVICES: Record<TtsEngine, BackendServiceName | undefined> = {
  qwen3: 'qwen3-tts-backend',
  kokoro: 'karvex-backend',
  external: undefined,
}

/** What set-up, the app settings and the row above the prompt need of speech. */
export function speechSetup() {
  const listening = useSpeechToText()
  const speaking = useTextToSpeech()
  const endpointSwitch = (store: { fallback: { enabled: boolean } }) =>
    computed({
      get: () => store.fallback.enabled,
      set: (isOn) => void (store.fallback.enabled = isOn),
    })
  return reactive({
    initialize: () => Promise.all([listening.initialize(), speaking.initialize()]),
    hasExternalTranscription: computed(() => listening.isExternalAvailable),
    speakingService: computed(() => SPEAKING_SERVICES[speaking.selectedEngine]),
    textToSpeechEndpointOn: endpointSwitch(speaking),
    speechToTextEndpointOn: endpointSwitch(listening),
  })
}
