/**
 * The Home Agent's wire types: messages to and from chat platforms, and what the main process must know to notify
 * somebody there. Names with underscores are those of the Home Agent service and are kept as it sends them.
 */
import { channelKinds, type ChannelKind } from '../lib/channels/messengers.ts'
import type { CodedText } from '../lib/codedTexts.ts'
import type { PauseReason } from './lifecycle.ts'

export { channelKinds, type ChannelKind }

export const channelSendActions = [
  'reply',
  'update',
  'photo',
  'video',
  'voice',
  'document',
  'typing',
  'keyboard',
  'editMessage',
  'history',
  'post',
] as const
export type ChannelSendAction = (typeof channelSendActions)[number]

export interface ChannelPrefsFlags {
  verified: boolean
  enabled: boolean
}

export interface ChannelStart {
  status: string
  error?: string
  /** Something still waited for its connection when the service last ended, and will never arrive. */
  hasLost?: true
}

/** Somebody who has written to a bot, as the user knows them again. */
export interface ChannelPerson {
  id: string
  name: string
  /** The last that they wrote. */
  text: string
}

export type ChannelIdentity =
  | {
      identity: string
      /** Who else it could be, with this one first, as long as the user hasn't said. */
      people?: ChannelPerson[]
      /** Another program listens with the same credentials, or this one takes no messages from the bot. */
      trouble?: 'shared' | 'blocked'
    }
  | {
      error: string
      /** The messenger's own word for it. */
      code?: string
      coded?: CodedText
      /** The credentials are wrong: no message would help. */
      isRefused?: true
    }

export interface RemoteImage {
  mime: string
  data_base64: string
}

export type RemoteAudio = RemoteImage
export type RemoteDocument = RemoteImage & { filename: string }

export interface HomeAgentInboundMessage {
  chat_id: string
  text?: string
  /** Slack's channel and message timestamp. */
  channel?: string
  ts?: string
  images?: RemoteImage[]
  audio?: RemoteAudio[]
  documents?: RemoteDocument[]
  /** The data of a button that the user pressed in place of typing. */
  callback?: string
  /** The platform's id of the message that this one replies to. */
  reply_to?: string
  /** What a reply to this message has to name. */
  reply_target?: string
  /** The notice for a file that the channel refused to read. */
  refused?: string
  coded?: CodedText
  /** When it was said, by this computer’s clock; of a tap only the earliest time is known. */
  sent_at?: number
}

/** Who sent a message on a channel, so that a reply to it finds its way. */
export type ChannelMessageOwner = { sessionId: string } | { deletedSession: true }

export interface NotificationRoute {
  homeAgentEnabled: boolean
  notificationChannel: ChannelKind | null
}

/** The automatic texts in the user's language, with placeholders in braces; a text the language lacks is empty. */
export interface NotificationTemplates {
  header: string
  paused: string
  pauseReason: string
  pauseKinds: Record<PauseReason['kind'], string>
  failed: string
  sessionLabel: string
  taskLabel: string
  untitled: string
  answerButton: string
  answerOnComputer: string
  answerInThread: string
  answerByReply: string
}

export interface NotificationConfig extends NotificationRoute {
  autoNotify: boolean
  /** The agent session on screen. */
  sessionInView: string | null
  /** Sessions that work in the real shell: they can't be answered from afar. */
  realShellSessions: string[]
  templates: NotificationTemplates
}
