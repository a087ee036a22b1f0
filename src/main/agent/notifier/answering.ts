/** How a notification says that it can be answered, and how its files are spread over messages. */
import { CHANNEL_ANSWERING, withAnswerButton } from '../../../common/lib/channels/answering.ts'
import { MESSENGERS } from '../../../common/lib/channels/messengers.ts'
import type { ChannelKind, NotificationConfig } from '../../../common/types/homeAgent.ts'
import type { ChannelMedia } from './attachments.ts'
import type { ChannelMessage } from './channel.ts'

export function answerable(
  { realShellSessions, templates }: Pick<NotificationConfig, 'realShellSessions' | 'templates'>,
  kind: ChannelKind,
  message: ChannelMessage,
  sessionId: string | undefined,
  label: string,
): ChannelMessage {
  if (sessionId === undefined) return message
  const withLine = (line: string) => ({ ...message, text: `${message.text}\n${line}` })
  // From afar nobody shall steer the real shell.
  if (realShellSessions.includes(sessionId)) return withLine(templates.answerOnComputer)
  const { gesture } = CHANNEL_ANSWERING[kind]
  if (gesture === 'button') return { ...withAnswerButton(kind, message, templates.answerButton), answerTitle: label }
  // A reply is part of the conversation already.
  if (!gesture || message.replyTo !== undefined) return message
  return withLine(gesture === 'reply' ? templates.answerByReply : templates.answerInThread)
}

/** The text is the first file's caption when it fits there. */
export function layOut(kind: ChannelKind, message: ChannelMessage, media: ChannelMedia[]): ChannelMessage[] {
  const { replyTo } = message
  const alone = (one: ChannelMedia): ChannelMessage => ({
    text: '',
    media: one,
    ...(replyTo !== undefined && { replyTo }),
  })
  const [first, ...rest] = media
  if (!first) return [message]
  if (message.text.length > MESSENGERS[kind].longestCaption || first.kind === 'document')
    return [message, ...media.map(alone)]
  return [{ ...message, media: first }, ...rest.map(alone)]
}
