/**
 * The channels on which people reach the Home Agent from afar: messengers, and the page of the home network. All that the
 * application has to know about one stands in its entry here. What it says and how it is set up on the screen comes from
 * window/components/channels/channelList.ts, what speaks its protocol from `backends/home-agent-backend`.
 */

/** By a reply to the message, in its thread, or with a button under it. */
type AnswerGesture = 'reply' | 'thread' | 'button'

/** How an agent's message is answered on a channel. */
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

/** What is stored for a channel. */
export interface ChannelFieldSpec {
  /** Kept encrypted. Without all of them the channel can't run. */
  requiredSecrets: string[]
  /** The secrets that the user has made up, so blanks inside belong to them. */
  passphrases?: string[]
  /** The field that says whom the channel talks to. */
  identityField: string
  /** All that is kept in the clear. */
  publicFields: string[]
}

interface Messenger extends ChannelAnswering, ChannelFieldSpec {
  /** Its own, the same in every language; the page of the home network has none. */
  name?: string
  /** It can be configured, but nothing speaks to it yet. */
  isReserved?: true
  /** The largest file that it takes. */
  uploadLimitMb: number
  /** The longest text that it shows under a file. */
  longestCaption: number
}

/** In the order in which one is chosen for notifications. */
const table = {
  telegram: {
    name: 'Telegram',
    requiredSecrets: ['token'],
    identityField: 'chatId',
    publicFields: ['chatId'],
    gesture: 'reply',
    replyKey: 'reply_to_message_id',
    buttonCarriesTitle: false,
    sendsAsPost: false,
    typing: 'lapses',
    uploadLimitMb: 50,
    longestCaption: 1024,
  },
  slack: {
    name: 'Slack',
    requiredSecrets: ['botToken', 'appToken'],
    identityField: 'userId',
    publicFields: ['userId'],
    gesture: 'thread',
    replyKey: 'thread_ts',
    buttonCarriesTitle: false,
    sendsAsPost: false,
    uploadLimitMb: 1024,
    longestCaption: Infinity,
  },
  discord: {
    name: 'discord',
    isReserved: true,
    requiredSecrets: ['botToken'],
    identityField: 'userId',
    publicFields: ['userId'],
    replyKey: 'reply_to',
    buttonCarriesTitle: false,
    sendsAsPost: false,
    uploadLimitMb: 10,
    longestCaption: 2000,
  },
  'local-web': {
    requiredSecrets: ['password'],
    passphrases: ['password'],
    identityField: 'sessionId',
    publicFields: ['port', 'allowLan', 'sessionId'],
    gesture: 'button',
    replyKey: 'reply_to',
    buttonCarriesTitle: true,
    sendsAsPost: true,
    typing: 'stops',
    uploadLimitMb: 50,
    longestCaption: Infinity,
  },
} satisfies Record<string, Messenger>

export type ChannelKind = keyof typeof table
export type UsableChannel = {
  [Kind in ChannelKind]: (typeof table)[Kind] extends { isReserved: true } ? never : Kind
}[ChannelKind]

export const MESSENGERS: Readonly<Record<ChannelKind, Messenger>> = table

// The keys of a literal are known, but `Object.keys` doesn't say so.
export const channelKinds = Object.keys(table) as ChannelKind[]
export const usableChannels = channelKinds.filter((kind): kind is UsableChannel => !MESSENGERS[kind].isReserved)
