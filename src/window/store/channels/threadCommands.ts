/** The commands about threads: begin one, list them with a few words on each, go on with an earlier one. */
import { extractToolMedia } from '../../../common/lib/chat/tools/toolMedia.ts'
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import type { ToolMedia, ZmbxUiMessage } from '../../../common/types/message.ts'
import type { ChannelAdapter, HistoryMessage, RawPart } from '../../lib/channels/adapter.ts'
import { escapeHtml } from '../../lib/markdown/html.ts'
import { t } from '../../lib/texts.ts'
import { HOME_AGENT_CHAT_PRESET_NAME } from '../chat/conversations.ts'
import { useTextInference } from '../chat/textInference.ts'
import { useErrors } from '../errors.ts'
import { basenameForUrl, mediaToBase64 } from './mediaDelivery.ts'
import { reply, reportSilently, whileTyping, type Place } from './place.ts'
import { textOf, type RemoteThreads } from './threads.ts'

/**
 * The thread's key follows the prefix directly: key 42 gives "loadConv:42".
 */
export const LOAD_CALLBACK = 'loadConv:'
/**
 * Limits how many threads are summarized for the history, not how many are listed.
 */
const MAX_HISTORY_SUMMARIES = 10
const OFFERED = 3
const RECALLED = 10

export type ThreadCommands = ReturnType<typeof createThreadCommands>

export function createThreadCommands({ members, bringForward, isSummarized, messagesOf }: RemoteThreads) {
  // Makes the summaries one after another, in the order of the keys, which the callbacks rely on
  // when they match them by index. The callback runs inside the same try, so a failed send ends in
  // the same reply as a failed summary. Summaries made before a failure stay in the cache of the
  // threads, so another attempt needn't make them again while their message counts hold.
  async function summarize(
    place: Place,
    keys: string[],
    then: (summaries: string[]) => Promise<unknown>,
  ): Promise<void> {
    try {
      const summaries: string[] = []
      for (const key of keys) summaries.push(await members.summarizeConversation(key))
      await then(summaries)
    } catch (error) {
      reportSilently('homeAgent: summarizing chats failed', error)
      await reply(place, t('CHANNEL_THREADS_NOT_PREPARED'))
    }
  }

  async function history(place: Place): Promise<void> {
    // Comes before the list is read, because it may choose or create the active thread, which the
    // list then marks.
    bringForward()
    const threads = members.listRemoteConversations()
    if (threads.length === 0) {
      return void (await reply(place, t('CHANNEL_THREADS_NONE')))
    }
    // The list is sorted by descending numeric key, so these are the ten with the highest keys.
    const keys = threads.slice(0, MAX_HISTORY_SUMMARIES).map(({ key }) => key)
    const list = () =>
      summarize(place, keys, (summaries) => {
        const lines = threads.map(({ messageCount, isActive }, index) => {
          const summary = escapeHtml(summaries[index] ?? '…')
          const active = isActive ? ` • <i>${t('CHANNEL_THREADS_ACTIVE')}</i>` : ''
          // The number is what loadByName accepts, so both have to count the same list from 1.
          return `${index + 1}. <code>${index + 1}</code> — ${summary} (${t('CHANNEL_THREADS_COUNT', { count: messageCount })})${active}`
        })
        const older = threads.length - keys.length
        const rest =
          older > 0
            ? `\n\n${t(older === 1 ? 'CHANNEL_THREADS_OLDER_ONE' : 'CHANNEL_THREADS_OLDER', { count: older })}`
            : ''
        return reply(
          place,
          `📜 <b>${t('CHANNEL_THREADS_TITLE')}</b>\n\n${lines.join('\n')}${rest}\n\n${t('CHANNEL_THREADS_HINT')}`,
        )
      })
    // When each summary is cached or its thread is empty, no model is asked, and the notice about
    // preparing would only be noise.
    if (keys.every((key) => isSummarized(key) || messagesOf(key).length === 0)) return list()
    await whileTyping(place, async () => {
      await reply(place, t('CHANNEL_THREADS_PREPARING'))
      await list()
    })
  }

  async function offer(place: Place): Promise<void> {
    bringForward()
    const threads = members.listRemoteConversations().slice(0, OFFERED)
    if (threads.length === 0) return void (await reply(place, t('CHANNEL_LOAD_NONE')))
    await reply(place, t('CHANNEL_LOAD_PREPARING'))
    await whileTyping(place, () =>
      summarize(
        place,
        threads.map(({ key }) => key),
        (summaries) => {
          // Every offered thread has its summary here, since the keys came from the same shortened
          // list.
          const buttons = threads.map(({ key, isActive }, index) => [
            {
              text: `${summaries[index]}${isActive ? ` ${t('CHANNEL_THREADS_ACTIVE')}` : ''}`,
              callbackData: LOAD_CALLBACK + key,
            },
          ])
          const { adapter, meta } = place
          return adapter.keyboard(adapter.formatRichSnippet(t('CHANNEL_LOAD_PICK')), buttons, meta)
        },
      ),
    )
  }

  async function load(place: Place, key: string): Promise<void> {
    // Refuses a key that isn't among the Home Agent's threads; the active thread then stays as it
    // was.
    if (!members.switchRemoteConversation(key)) {
      return void (await reply(place, t('CHANNEL_LOAD_FAILED')))
    }
    // Has to follow the switch, since it works on the active thread and would otherwise bring the
    // former one forward.
    bringForward()
    // First, so that the confirmation stands below what was said before.
    await whileTyping(place, async () => place.adapter.replayHistory?.(await toHistory(place.adapter, messagesOf(key))))
    const title = members.listRemoteConversations().find((thread) => thread.key === key)?.title ?? key
    await reply(place, t('CHANNEL_LOADED', { title: escapeHtml(title) }))
  }

  return {
    /**
     * Whoever opens the channel anew sees what was asked there before its service started. Without films, which would hold
     * up the start of the application.
     */
    async recall(adapter: ChannelAdapter): Promise<void> {
      const thread = messagesOf(members.activeRemoteConversationKey.value ?? '')
      // Filtered first, then cut: these are the last ten messages that belong to this channel, not
      // its share of the thread's last ten. The cut may fall between a question and its answer.
      const messages = askedOn(adapter.kind, thread).slice(-RECALLED)
      if (messages.length > 0) await adapter.recallHistory?.(await toHistory(adapter, messages, ['image']))
    },

    bringForward,
    history,
    offer,
    load,

    /** Opens the conversation with this number in the history, or with this key. */
    async loadByName(place: Place, name: string): Promise<void> {
      const threads = members.listRemoteConversations()
      // A position in the list wins over a key. "3" opens the third thread; a long numeric key
      // points past the end of the list and a word gives NaN, so both fall through to the search
      // by key.
      const found = threads[Number.parseInt(name, 10) - 1] ?? threads.find(({ key }) => key === name)
      if (found) return load(place, found.key)
      await reply(place, t('CHANNEL_LOAD_UNKNOWN', { id: escapeHtml(name) }))
    },

    async startNew(place: Place): Promise<void> {
      // May return an existing empty thread that isn't busy instead of creating another.
      const key = members.createNewRemoteConversation()
      bringForward()
      await place.adapter.replayHistory?.([])
      const title = members.listRemoteConversations().find((thread) => thread.key === key)?.title ?? ''
      // Takes out the characters that could begin a tag or an entity, so the title needs no
      // escaping.
      const shown = title.replace(/[<>&]/g, '')
      await reply(place, t('CHANNEL_NEW', { title: shown }))
    },

    /** Asks no model, so it also helps after a change that broke it. */
    async reset(place: Place): Promise<void> {
      useTextInference().resetSettingsOfPreset(HOME_AGENT_CHAT_PRESET_NAME)
      await reply(place, t('CHANNEL_RESET'))
    },
  }
}

/** With the answers. Nobody who writes to a messenger expects others to read it on the page at home. */
function askedOn(kind: ChannelKind, messages: readonly ZmbxUiMessage[]): ZmbxUiMessage[] {
  // Carries the decision from each user message to the answers after it, so the messages must be
  // in their order. Asked on Telegram, answered, asked at the desktop, answered: for Telegram the
  // first two remain. Whatever precedes the first user message is dropped.
  let isAsked = false
  return messages.filter(({ role, metadata }) => {
    if (role === 'user') isAsked = metadata?.channel === kind
    return isAsked
  })
}

async function toHistory(
  adapter: ChannelAdapter,
  messages: readonly ZmbxUiMessage[],
  kinds: ToolMedia['kind'][] = ['image', 'video', 'model3d'],
): Promise<HistoryMessage[]> {
  const shown: HistoryMessage[] = []
  for (const { role, parts } of messages) {
    const isUser = role === 'user'
    const message: Required<HistoryMessage> = {
      role: isUser ? 'user' : 'assistant',
      text: isUser ? textOf(parts, '') : adapter.formatFinal(parts as RawPart[]),
      images: [],
      videos: [],
      documents: [],
    }
    // Kinds that aren't wanted are dropped before anything is read, so a recall never loads a
    // film.
    for (const { kind, url } of parts.flatMap(mediaOf).filter((medium) => kinds.includes(medium.kind))) {
      // reportUnreadable returns undefined, which turns a failed read into a skipped medium; the
      // text and the other media of the message still go along.
      const base64 = await mediaToBase64(url).catch((error) => reportUnreadable(kind, url, error))
      if (base64 === undefined) continue
      if (kind === 'image') message.images.push(base64)
      if (kind === 'video') message.videos.push({ base64, filename: basenameForUrl(url, 'video.mp4') })
      if (kind === 'model3d') message.documents.push({ base64, filename: basenameForUrl(url, 'model.glb') })
    }
    // A message without text whose media were all unwanted or unreadable would be an empty bubble,
    // so it is left out.
    const isEmpty =
      !message.text && [message.images, message.videos, message.documents].every(({ length }) => length === 0)
    if (!isEmpty) shown.push(message)
  }
  return shown
}

/**
 * Audio never gets into the history, from either source. A file part that is neither audio, video
 * nor image counts as a 3D model, such as "model/gltf-binary".
 */
function mediaOf(part: ZmbxUiMessage['parts'][number]): ToolMedia[] {
  if (part.type !== 'file') return extractToolMedia(part).filter(({ kind }) => kind !== 'audio')
  if (part.mediaType.startsWith('audio/')) return []
  const isVideo = part.mediaType.startsWith('video/')
  return [{ kind: isVideo ? 'video' : part.mediaType.startsWith('image/') ? 'image' : 'model3d', url: part.url }]
}

function reportUnreadable(kind: ToolMedia['kind'], url: string, error: unknown): undefined {
  const name = kind === 'model3d' ? '3D model' : kind
  useErrors().report(error, {
    category: 'channel',
    code: 'channel/history-media-read-failed',
    surface: 'silent',
    context: { kind: name, url },
    userMessage: `A ${name} could not be included when reloading this chat.`,
  })
}
