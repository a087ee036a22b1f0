/** Notifications as the Home Agent's service takes them: each platform has its own words for the same message. */
import { CHANNEL_ANSWERING, type SentButton } from '../../../common/lib/channels/answering.ts'
import { channelMediaType } from '../../../common/lib/channels/vocabulary.ts'
import type { ChannelKind, ChannelSendAction } from '../../../common/types/homeAgent.ts'
import type { IpcMutationResult, IpcOkWith } from '../../../common/types/rows.ts'
import type { ChannelMedia } from './attachments.ts'

export interface ChannelMessage {
  /** With media, the caption. */
  text: string
  /** The platform's reference of the message that this one answers. */
  replyTo?: string
  media?: ChannelMedia
  buttons?: SentButton[][]
  /** Whom the button under the message answers. */
  answerTitle?: string
}

export interface NotificationChannel {
  /** `ref`: the platform's name for what was sent. */
  send(kind: ChannelKind, message: ChannelMessage): Promise<IpcOkWith<{ ref?: string }>>
  typing(kind: ChannelKind, state: 'start' | 'stop'): Promise<IpcMutationResult>
}

/** Names no chat: the service sends to the one that it is paired with. */
type HomeAgentSend = (
  kind: ChannelKind,
  action: ChannelSendAction,
  payload: Record<string, unknown>,
) => Promise<IpcOkWith<{ ts?: string; channel?: string; messageId?: number }>>

export function homeAgentNotificationChannel(channelSend: HomeAgentSend): NotificationChannel {
  return {
    async send(kind, message) {
      const { action, payload } = describe(kind, message)
      const answer = await channelSend(kind, action, payload)
      if (!answer.success) return answer
      const ref = answer.messageId === undefined ? answer.ts : String(answer.messageId)
      return { success: true, ...(ref !== undefined && { ref }) }
    },
    async typing(kind, state) {
      if (state === 'stop' && CHANNEL_ANSWERING[kind].typing !== 'stops') return { success: true }
      const answer = await channelSend(kind, 'typing', { action: state === 'stop' ? 'stop' : 'typing' })
      return answer.success ? { success: true } : answer
    },
  }
}

function describe(
  kind: ChannelKind,
  { text, replyTo, media, buttons, answerTitle }: ChannelMessage,
): { action: ChannelSendAction; payload: Record<string, unknown> } {
  const { replyKey, buttonCarriesTitle, sendsAsPost } = CHANNEL_ANSWERING[kind]
  const rest = {
    ...(buttons && { buttons }),
    ...(buttons && buttonCarriesTitle && answerTitle !== undefined && { answer_title: answerTitle }),
    ...(replyTo !== undefined && { [replyKey]: replyTo }),
  }
  if (!media) return { action: buttons ? 'keyboard' : sendsAsPost ? 'post' : 'reply', payload: { text, ...rest } }
  const { kind: action, base64, filename } = media
  const content =
    action === 'voice' ? { audio: base64, mime: channelMediaType(filename) ?? 'audio/wav' } : { [action]: base64 }
  return { action, payload: { ...content, caption: text, filename, ...rest } }
}
