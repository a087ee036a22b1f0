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
  /** The conversation whose question was spoken. What is dictated meanwhile is the next one. */
  let spokenIn: string | undefined

  function readAnswer(): void {
    if (!speech.speakRepliesAvailable || !settings.speakRepliesAllowed()) return
    const answer = chat.messages?.at(-1)
    if (answer?.role === 'assistant') void speech.speak(getMessageTextForCopy(answer), answer.id)
  }

  watch([() => conversations.activeKey, () => chat.processing], ([key, isBusy], [keyBefore, wasBusy]) => {
    if (key !== keyBefore || isBusy) speech.stopSpeaking()
    if (key !== keyBefore) return
    if (isBusy && speech.pendingVoiceTurn) {
      speech.pendingVoiceTurn = false
      spokenIn = key
    } else if (wasBusy && !isBusy && spokenIn === key) {
      spokenIn = undefined
      // Whoever stops an answer doesn't want to hear it.
      if (!chat.isStopped) readAnswer()
    }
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
