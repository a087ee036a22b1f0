/** Reads the answer to a spoken question aloud, and falls silent as soon as the user goes on. */
import { watch } from 'vue'
import { useConversations } from '../../store/chat/conversations.ts'
import { useTextInference } from '../../store/chat/textInference.ts'
import { useOpenAiCompatibleChat } from '../../store/chat/turns/openAiCompatibleChat.ts'
import { useSpeechIO } from '../../store/speech/speechIO.ts'
import { getMessageTextForCopy } from '../chat/messageParts.ts'

/** Once for the life of the window. */
export function readAnswersAloud(): void {
  const chat = useOpenAiCompatibleChat()
  const conversations = useConversations()
  const settings = useTextInference()
  const speech = useSpeechIO()
  /** Conversations whose newest question was spoken. */
  const spoken = new Set<string>()

  function readAnswer(): void {
    if (!speech.speakRepliesAvailable || !settings.speakRepliesAllowed()) return
    const answer = chat.messages?.at(-1)
    if (answer?.role === 'assistant') void speech.speak(getMessageTextForCopy(answer), answer.id)
  }

  watch([() => conversations.activeKey, () => chat.processing], ([key, isBusy], [keyBefore]) => {
    if (key !== keyBefore || isBusy) speech.stopSpeaking()
    if (key !== keyBefore) return
    if (isBusy) {
      if (speech.pendingVoiceTurn) spoken.add(key)
      else spoken.delete(key)
      // What is dictated from here on is the next question.
      speech.pendingVoiceTurn = false
      // Whoever stops an answer doesn't want to hear it, and the microphone of who speaks on would.
    } else if (spoken.delete(key) && !chat.isStopped && !speech.isRecording) readAnswer()
  })
  // A deleted answer has taken along the button that would stop it.
  watch(
    () => chat.messages,
    (messages = []) => {
      const id = speech.speakingMessageId
      if (id !== undefined && !messages.some((message) => message.id === id)) speech.stopSpeaking()
    },
  )
}
