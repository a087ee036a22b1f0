import { computed, reactive } from 'vue'
import { useSpeechToText } from './speechToText.ts'
import { useTextToSpeech } from './textToSpeech.ts'

/** What set-up and the app settings need of speech. */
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
    textToSpeechEndpointOn: endpointSwitch(speaking),
    speechToTextEndpointOn: endpointSwitch(listening),
  })
}
