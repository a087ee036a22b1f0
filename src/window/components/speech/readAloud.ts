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
  watch([() => conversations.activeKey, () => chat.processing], ([key, isBusy], [keyBefore, wasBusy]) => {
    if (key !== keyBefore || isBusy) return speech.stopSpeaking()
    if (!wasBusy || !speech.pendingVoiceTurn) return
    if (!speech.speakRepliesAvailable || !settings.speakRepliesAllowed()) return
    speech.pendingVoiceTurn = false
    const answer = chat.messages?.at(-1)
    if (answer?.role === 'assistant') void speech.speak(getMessageTextForCopy(answer), answer.id)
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
