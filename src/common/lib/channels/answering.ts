/** How an agent's message is answered on each channel, and all that follows from it. */
import { MESSENGERS, type ChannelAnswering, type ChannelKind } from './messengers.ts'

/** The data of the button under an agent's message. The message it sits under names the session. */
const ANSWER_CALLBACK = 'answer'

export const CHANNEL_ANSWERING: Readonly<Record<ChannelKind, ChannelAnswering>> = MESSENGERS

export interface SentButton {
  text: string
  callback_data: string
}

/** Where answering takes a button, the message gets one in a row of its own. */
export function withAnswerButton<Message extends { buttons?: SentButton[][] }>(
  kind: ChannelKind,
  message: Message,
  label: string,
): Message {
  if (CHANNEL_ANSWERING[kind].gesture !== 'button') return message
  return { ...message, buttons: [...(message.buttons ?? []), [{ text: label, callback_data: ANSWER_CALLBACK }]] }
}
