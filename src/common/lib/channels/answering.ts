/** How an agent's message is answered on each channel, and all that follows from it. */
import type { ChannelKind } from '../../types/homeAgent.ts'

/** The data of the button under an agent's message. The message it sits under names the session. */
export const ANSWER_CALLBACK = 'answer'

/** By a reply to the message, in its thread, or with a button under it. */
export type AnswerGesture = 'reply' | 'thread' | 'button'

export interface ChannelAnswering {
  /** Absent: agents can't be answered there. */
  gesture?: AnswerGesture
  /** The field in which a sent message names the one that it answers. */
  replyKey: 'reply_to_message_id' | 'thread_ts' | 'reply_to'
  /** The page shows whom an answer goes to. */
  buttonCarriesTitle: boolean
  /** A reply would end the Home Agent's own answer that is being written there. */
  sendsAsPost: boolean
  /** While an answer's turn runs: the sign lapses by itself, or has to be taken away. */
  typing?: 'lapses' | 'stops'
}

export const CHANNEL_ANSWERING: Record<ChannelKind, ChannelAnswering> = {
  telegram: {
    gesture: 'reply',
    replyKey: 'reply_to_message_id',
    buttonCarriesTitle: false,
    sendsAsPost: false,
    typing: 'lapses',
  },
  slack: { gesture: 'thread', replyKey: 'thread_ts', buttonCarriesTitle: false, sendsAsPost: false },
  'local-web': {
    gesture: 'button',
    replyKey: 'reply_to',
    buttonCarriesTitle: true,
    sendsAsPost: true,
    typing: 'stops',
  },
  discord: { replyKey: 'reply_to', buttonCarriesTitle: false, sendsAsPost: false },
}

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
