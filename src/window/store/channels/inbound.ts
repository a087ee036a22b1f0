/**
 * What comes from the channels. Each poll hands Answers and typed confirmations to whom they are for at once; the rest waits in
 * line, since the message in hand may be a turn that waits for just such an answer. One line a channel, one message at a time.
 */
import { CHANNEL_ANSWERING } from '../../../common/lib/channels/answering.ts'
import {
  channelKinds,
  type ChannelKind,
  type HomeAgentInboundMessage,
  type RemoteDocument,
} from '../../../common/types/homeAgent.ts'
import { personAt, type ChannelAdapter, type InboundMeta } from '../../lib/channels/adapter.ts'
import type { createAnswerRouter } from '../../lib/channels/answerRouter.ts'
import { say } from '../../lib/codedTexts.ts'
import { escapeHtml } from '../../lib/markdown/html.ts'
import { t } from '../../lib/texts.ts'
import { useConversations } from '../chat/conversations.ts'
import { toast } from '../toast.ts'
import type { ImageRequests } from './imageRequests.ts'
import { CANCEL_CALLBACK, PRESET_CALLBACK } from './imageRequests.ts'
import { keepWaiting, takeWaiting, type WaitingMessage } from './interrupted.ts'
import { reply, reportSilently, tell, type Place } from './place.ts'
import type { createRemoteChat } from './remoteChat.ts'
import { LOAD_CALLBACK, type ThreadCommands } from './threadCommands.ts'
import type { Unanswered } from './unanswered.ts'

const MAX_QUEUE_SIZE = 20
/** Many messages come one after another; whoever sent them hears once what became of them. */
const DROPPED_TOLD_AFTER_MS = 2000
const QUOTED = { messages: 10, signs: 60 }
const CANCEL = /^\/cancel\s*$/i
/** Of a photo that a browser or a messenger hands on as mere bytes, such as the `IMG_0001.HEIC` of many phones. */
const PICTURE = /\.(hei[cf]|jpe?g|png|gif|webp|avif|bmp|tiff?)$/i
const HELP_KEYS = {
  reply: 'AGENT_ANSWER_HELP_REPLY',
  thread: 'AGENT_ANSWER_HELP_THREAD',
  button: 'AGENT_ANSWER_HELP_BUTTON',
} as const
const COMMANDS = [
  ['/chat', 'CHANNEL_HELP_CHAT'],
  ['/imgGen', 'CHANNEL_HELP_IMAGE'],
  ['/new', 'CHANNEL_HELP_NEW'],
  ['/history', 'CHANNEL_HELP_HISTORY'],
  ['/load', 'CHANNEL_HELP_LOAD'],
  ['/cancel', 'CHANNEL_HELP_CANCEL'],
  ['/reset', 'CHANNEL_HELP_RESET'],
] as const

/** As Telegram shows it beside the field. Its names have no capitals. */
export function commandMenu() {
  return [['/help', 'CHANNEL_HELP_HELP'] as const, ...COMMANDS].map(([name, does]) => ({
    command: name.slice(1).toLowerCase(),
    description: t(does),
  }))
}

interface InboundOptions {
  isActive(kind: ChannelKind): boolean
  /** When the user last switched the channel on: what was said before isn't for now. */
  deafUntil(kind: ChannelKind): number
  /** Others see this window, and the phone is the owner's. */
  isAmongVisitors(): boolean
  router: ReturnType<typeof createAnswerRouter>
  chat: ReturnType<typeof createRemoteChat>
  commands: ThreadCommands
  images: ImageRequests
  unanswered: Unanswered
  /** Whether the message in hand there waits for the answers of others. */
  isWaiting(kind: ChannelKind): boolean
  /** False: nothing runs for whoever wants it. */
  stopTurn(place: Place): boolean
  /** null: the channel was told why. */
  transcribe(place: Place, audio: NonNullable<HomeAgentInboundMessage['audio']>): Promise<string | null>
}

export function createInbound(options: InboundOptions) {
  const { isActive, deafUntil, isAmongVisitors, router, chat, commands, images, unanswered } = options
  const { isWaiting, stopTurn, transcribe } = options
  const queues = new Map<ChannelKind, WaitingMessage[]>()
  const polling = new Set<ChannelKind>()
  /** The message in hand, if any, of each line that moves. */
  const draining = new Map<ChannelKind, HomeAgentInboundMessage | undefined>()
  /** Whose next poll came while one was open. */
  const due = new Set<ChannelKind>()
  const dropped = new Map<ChannelKind, HomeAgentInboundMessage[]>()
  // What waited when the page was loaded anew, maybe for visitors.
  for (const kind of channelKinds) {
    const messages = takeWaiting(kind)
    if (messages.length === 0 || isAmongVisitors()) continue
    queues.set(kind, messages)
    unanswered.takenOver(kind, messages.length)
  }

  /** What the last end of the application has cost the channel. One that can't take it yet is told again. */
  function tellWhatWasLost(adapter: ChannelAdapter): void {
    void router.channelReady(adapter)
    void chat
      .goOn(adapter)
      .then((isAnswered) => isAnswered && unanswered.answeredAfterAll(adapter.kind))
      .catch((error) => reportSilently('homeAgent: an answer did not go on', error))
      .then(() => unanswered.tellLost(adapter))
  }

  /** Never rejects. One at a time, so that messages keep their order. */
  async function poll(adapter: ChannelAdapter): Promise<void> {
    const { kind } = adapter
    if (polling.has(kind)) return void due.add(kind)
    polling.add(kind)
    let messages: HomeAgentInboundMessage[] = []
    try {
      // Else a message could begin a new thread, since its own isn't there yet.
      await useConversations().whenEarlierLoaded()
      tellWhatWasLost(adapter)
      void drain(adapter)
      // Takes until somebody writes, or half a minute.
      messages = await hostApi.homeAgent.channel.poll(kind)
      // Switched off meanwhile: later it would be an old command.
      if (!isActive(kind)) return
      for (const message of isAmongVisitors() ? await keepToOwner(adapter, messages) : messages) {
        if (message.sent_at === undefined || message.sent_at > deafUntil(kind)) await sort(adapter, message)
      }
    } catch (error) {
      reportSilently(`homeAgent: polling ${kind} failed`, error)
    } finally {
      polling.delete(kind)
    }
    // Who has just written may write more.
    if (due.delete(kind) || messages.length > 0) void poll(adapter)
  }

  /** Neither the question nor its answer may appear here. A tap says nothing, and somebody may wait for it. */
  async function keepToOwner(adapter: ChannelAdapter, messages: HomeAgentInboundMessage[]) {
    const last = messages.findLast(({ callback }) => callback === undefined)
    if (last) await reply({ adapter, meta: originOf(last) }, t('CHANNEL_VISITORS'))
    return messages.filter(({ callback }) => callback !== undefined)
  }

  /** The service has forgotten the message: whatever fails here concerns only this one. */
  async function sort(adapter: ChannelAdapter, message: HomeAgentInboundMessage): Promise<void> {
    const { kind } = adapter
    const place = { adapter, meta: originOf(message) }
    try {
      if (await router.route(adapter, message, place.meta)) return
      if (message.refused) {
        await tell(place, escapeHtml(say(message.coded, message.refused)))
        // Of several files the others may be what it is about.
        if (!message.images && !message.audio && !message.documents) return
      }
      // In line it would wait for the very answer that it is to end.
      if (CANCEL.test(message.text ?? '') && (stopTurn(place) || (await takeBack(place)))) return
    } catch (error) {
      return reportSilently(`homeAgent: a message from ${kind} failed`, error)
    }
    const queue = queues.get(kind) ?? []
    if (queue.length >= MAX_QUEUE_SIZE) {
      toast.warning(t('HOME_AGENT_QUEUE_FULL', { kind }))
      drop(adapter, queue.shift()!)
    }
    queues.set(kind, [...queue, message])
    unanswered.add(kind, place.meta)
  }

  /** The last question of somebody whose line waits for the answer of another phone. False: there is none. */
  async function takeBack(place: Place): Promise<boolean> {
    const { adapter } = place
    const isTheirs = (message: HomeAgentInboundMessage) =>
      personAt({ adapter, meta: originOf(message) }) === personAt(place)
    const inHand = draining.get(adapter.kind)
    const queue = queues.get(adapter.kind) ?? []
    const index = queue.findLastIndex(isTheirs)
    if (!inHand || isTheirs(inHand) || index < 0) return false
    queue.splice(index, 1)
    unanswered.answered(adapter.kind)
    await tell(place, t('ANSWER_STOPPED'))
    return true
  }

  function drop(adapter: ChannelAdapter, message: HomeAgentInboundMessage): void {
    const earlier = dropped.get(adapter.kind)
    if (earlier) return void earlier.push(message)
    dropped.set(adapter.kind, [message])
    setTimeout(() => void tellDropped(adapter), DROPPED_TOLD_AFTER_MS)
  }

  async function tellDropped(adapter: ChannelAdapter): Promise<void> {
    const messages = dropped.get(adapter.kind) ?? []
    dropped.delete(adapter.kind)
    const quotes = messages.slice(0, QUOTED.messages).map(({ text = '' }) => {
      const line = text.replace(/\s+/g, ' ')
      return `• ${escapeHtml(line.length > QUOTED.signs ? `${line.slice(0, QUOTED.signs)}…` : line || '📎')}`
    })
    if (messages.length > quotes.length) quotes.push('…')
    const head = t(messages.length === 1 ? 'CHANNEL_DROPPED_ONE' : 'CHANNEL_DROPPED', { count: messages.length })
    await tell({ adapter, meta: originOf(messages.at(-1)!) }, [head, ...quotes].join('\n')).catch((error) =>
      reportSilently(`homeAgent: telling ${adapter.kind} of dropped messages failed`, error),
    )
  }

  async function drain(adapter: ChannelAdapter): Promise<void> {
    const { kind } = adapter
    if (draining.has(kind)) return
    draining.set(kind, undefined)
    try {
      for (let next; isActive(kind) && (next = queues.get(kind)?.shift());) {
        draining.set(kind, next)
        images.expire()
        await handle({ adapter, meta: originOf(next) }, next).catch((error) =>
          reportSilently(`homeAgent: a message from ${kind} failed`, error),
        )
        unanswered.answered(kind)
      }
      // Else the service is away for a moment, and the rest goes on when it is back.
      if (!queues.get(kind)?.length) unanswered.answered(kind, Infinity)
    } finally {
      draining.delete(kind)
    }
  }

  async function handle(place: Place, message: WaitingMessage): Promise<void> {
    const { callback, audio = [], documents: files = [], picture } = message
    if (picture) return images.goOn(place, picture)
    if (callback !== undefined) return tap(place, callback)
    const pictures = [...(message.images ?? []), ...files.filter(isPicture)]
    const documents = files.filter((file) => !isPicture(file))
    let text = message.text ?? ''
    if (audio.length > 0) {
      const spoken = await transcribe(place, audio)
      if (spoken === null) return
      text = `${text} ${spoken}`.trim()
      if (!text) {
        return void (await reply(place, t('CHANNEL_VOICE_EMPTY')))
      }
    }
    if (documents.length > 0) {
      const hasAny = await chat.takeDocuments(place, documents)
      // Answered without what it is about, a question seems to have been understood.
      if (!hasAny || (!text.trim() && pictures.length === 0)) return
    }
    const said = { images: pictures, fromVoice: audio.length > 0 }
    if (await command(place, text, said)) return
    if (await images.takePrompt(place, text, pictures.length > 0)) return
    const isOnlyPicture = pictures.length > 0 && text === '[image]'
    await chat.answer(place, { ...said, text: isOnlyPicture ? '' : text })
  }

  async function tap(place: Place, callback: string): Promise<void> {
    if (callback === CANCEL_CALLBACK) return images.cancel(place)
    if (callback.startsWith(PRESET_CALLBACK)) return images.choose(place, callback.slice(PRESET_CALLBACK.length))
    if (callback.startsWith(LOAD_CALLBACK)) return commands.load(place, callback.slice(LOAD_CALLBACK.length))
  }

  /** False: the text is no command. */
  async function command(
    place: Place,
    text: string,
    said: { images: NonNullable<HomeAgentInboundMessage['images']>; fromVoice: boolean },
  ): Promise<boolean> {
    const [, word = '', argument] = /^(\/[a-z]+)(?:\s+(\S+))?\s*$/i.exec(text) ?? []
    const name = word.toLowerCase()
    const alone = argument === undefined ? name : ''
    if (/^\/(help|start)$/i.test(text)) await help(place)
    else if (alone === '/reset' || alone === '/resetconfig') await commands.reset(place)
    else if (alone === '/cancel') await images.cancel(place)
    else if (alone === '/new') await commands.startNew(place)
    else if (alone === '/history') await commands.history(place)
    else if (alone === '/load') await commands.offer(place)
    else if (name === '/load') await commands.loadByName(place, argument!)
    else if (/^\/imggen/i.test(text)) {
      if (said.images.length > 0) {
        await reply(place, t('CHANNEL_IMAGE_TEXT_ONLY'))
      }
      await images.showPicker(place, text.slice('/imggen'.length).trim())
    } else if (/^\/chat/i.test(text)) await ask(place, { ...said, text: text.slice('/chat'.length).trim() })
    else return false
    return true
  }

  async function ask(place: Place, message: Parameters<typeof chat.answerWhole>[1]): Promise<void> {
    if (message.text || message.images?.length) return chat.answerWhole(place, message)
    commands.bringForward()
    await reply(place, t('CHANNEL_CHAT_EMPTY'))
  }

  async function help(place: Place): Promise<void> {
    commands.bringForward()
    const { gesture } = CHANNEL_ANSWERING[place.adapter.kind]
    const lines = COMMANDS.map(([name, does]) => `<code>${name}</code> — ${t(does)}`)
    const answering = gesture ? `💬 ${escapeHtml(t(HELP_KEYS[gesture]))}\n\n` : ''
    await reply(place, `${answering}<b>${t('CHANNEL_HELP_TITLE')}</b>\n${lines.join('\n')}`)
  }

  return {
    poll,
    tellWhatWasLost,
    /** The page goes, and the next one asks what this one hasn't asked yet, and hands on the picture that is being made. */
    handOver(kind: ChannelKind): void {
      const inHand = draining.get(kind)
      const picture = images.underWay(kind)
      const goesOn = inHand && (picture || isWaiting(kind))
      keepWaiting(kind, [...(goesOn ? [{ ...inHand, picture }] : []), ...(queues.get(kind) ?? [])])
    },
    forget(kind: ChannelKind): void {
      queues.delete(kind)
      if (!draining.has(kind)) unanswered.clear(kind)
    },
  }
}

const isPicture = ({ filename }: RemoteDocument) => PICTURE.test(filename)

function originOf({ channel, ts, chat_id: chatId }: HomeAgentInboundMessage): InboundMeta {
  return { channel, ts, chatId }
}
