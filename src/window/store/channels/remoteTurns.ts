/**
 * The turns that came from a channel and run now. While there is one, whatever needs the user's yes asks in its channel, and on
 * the desktop as well: the first answer counts, and the other side then says what it was. Turns of several channels may run at
 * once: each is asked about its own conversation or picture, the newest about everything else, and takes only itself off the list.
 */
import { abortable } from '../../../common/lib/abortable.ts'
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import { personAt } from '../../lib/channels/adapter.ts'
import type { ChannelQuestions } from '../../lib/channels/channelQuestions.ts'
import { escapeHtml } from '../../lib/markdown/html.ts'
import { t } from '../../lib/texts.ts'
import { useOpenChats } from '../chat/openChats.ts'
import { turnQueuedLabel } from '../chat/queueActivities.ts'
import { useConfirmations } from '../confirmations.ts'
import { reply, reportSilently, tell, type Place } from './place.ts'

const CONFIRM_TIMEOUT_MS = 120_000
/** Whoever only sees that somebody types would wait for an agent that works for hours. */
export const TOLD_OF_QUEUE_AFTER_MS = 10_000

export interface RemoteTurn extends Place {
  /** Where its answer is written. A picture stands in none. */
  conversationKey?: string
  /** Settles what is written so far, so that what follows stands below it. */
  checkpoint?(): Promise<void>
  /** The same, and nothing follows. */
  end?(): Promise<void>
  /** Its user doesn't want the rest. */
  stop?(): void
  /** Its channel has read why it failed. */
  isTold?: boolean
}

interface Question {
  conversationKey: string
  toolCallId?: string
  title: string
  summaryMarkdown: string
}

export type RemoteTurns = ReturnType<typeof createRemoteTurns>

export function createRemoteTurns(questions: ChannelQuestions, isHomeAgentActive: () => boolean) {
  const turns: RemoteTurn[] = []
  const waiting = new Set<RemoteTurn>()
  /** Ends with the last turn in the line. */
  let line: Promise<unknown> = Promise.resolve()
  const current = (conversationKey?: string) =>
    turns.findLast((turn) => turn.conversationKey === conversationKey) ?? turns.at(-1)

  async function during<Result>(turn: RemoteTurn, work: () => Promise<Result>): Promise<Result> {
    turns.push(turn)
    try {
      return await work()
    } finally {
      turns.splice(turns.indexOf(turn), 1)
    }
  }

  /**
   * All channels speak in one thread, so each question waits for the one before it. Answers nothing for one that was stopped
   * until then.
   */
  async function inLine<Ready, Result>(
    place: Place,
    prepare: () => Promise<Ready>,
    work: (ready: Ready) => Promise<Result>,
  ): Promise<Result | undefined> {
    const leaving = new AbortController()
    const turn: RemoteTurn = {
      ...place,
      stop() {
        leaving.abort()
        reply(place, t('ANSWER_STOPPED')).catch((error) => reportSilently('homeAgent: telling of a stop failed', error))
      },
      end: async () => leaving.abort(),
    }
    const over = Promise.withResolvers<void>()
    const before = line
    line = before.then(() => over.promise)
    waiting.add(turn)
    const patience = setTimeout(() => {
      const position = [...waiting].indexOf(turn) + 1
      void tell(place, `⏳ ${escapeHtml(turnQueuedLabel(position, 'chat'))}`)
    }, TOLD_OF_QUEUE_AFTER_MS)
    try {
      const ready = await abortable(before.then(prepare), leaving.signal).finally(() => clearTimeout(patience))
      waiting.delete(turn)
      return await work(ready)
    } catch (error) {
      if (!leaving.signal.aborted) throw error
      return undefined
    } finally {
      waiting.delete(turn)
      over.resolve()
    }
  }

  /** `closed` settles when somebody else has decided, with what the channel reads then. */
  async function askBoth(
    turn: RemoteTurn,
    question: Question,
    text: string,
    closed?: Promise<string>,
  ): Promise<boolean | 'closed'> {
    const { adapter, meta } = turn
    const cards = useConfirmations()
    const channelLabel = adapter.kind === 'local-web' ? t('CHANNEL_LAN_NAME') : adapter.kind
    const onDesktop = cards.request({ ...question, origin: 'remote', channelLabel })
    const inChannel = questions.ask({
      adapter,
      meta,
      summaryMarkdown: text,
      typedReply: true,
      timeoutMs: CONFIRM_TIMEOUT_MS,
      ...(turn.checkpoint && { beforeSend: turn.checkpoint }),
    })
    const first = await Promise.race([onDesktop, inChannel.answer, ...(closed ? [closed] : [])])
    const answer = first === true
    const note = t(answer ? 'CHANNEL_CONFIRMED_ON_DESKTOP' : 'CHANNEL_CANCELLED_ON_DESKTOP')
    questions.settle(inChannel.id, answer, typeof first === 'string' ? first : note)
    cards.cancelForConversation(question.conversationKey, answer)
    return typeof first === 'string' ? 'closed' : first
  }

  return {
    current,
    isActive: () => turns.length > 0,
    during,
    inLine,
    /** Whether the question in hand there has yet to be asked. It may still get its model. */
    isWaiting: (kind: ChannelKind) =>
      [...waiting, ...turns.filter(isUnderWay)].some(({ adapter }) => adapter.kind === kind),
    /** False: nothing runs for whoever wants it, and they don't wait. */
    stop(place: Place): boolean {
      const turn = [...waiting, ...turns].findLast((one) => one.stop && personAt(one) === personAt(place))
      turn?.stop?.()
      // Whoever gives up twice means the same answer, which takes a moment to end.
      if (turn) turn.stop = () => {}
      return turn !== undefined
    },
    endAll: () => Promise.all([...waiting, ...turns].map((turn) => turn.end?.())),
    /** Work inside a turn asks where that turn came from. */
    within: <Result>(turn: RemoteTurn, work: () => Promise<Result>) => (current() ? work() : during(turn, work)),

    async requestSettingsConfirmation(
      conversationKey: string,
      toolCallId: string | undefined,
      summaryMarkdown: string,
    ) {
      const title = t('CHANNEL_SETTINGS_QUESTION')
      const question = { conversationKey, title, summaryMarkdown, ...(toolCallId && { toolCallId }) }
      const turn = current(conversationKey)
      // A card has its title above it.
      const text = `**${title}**\n${summaryMarkdown}`
      if (turn && isHomeAgentActive()) return (await askBoth(turn, question, text)) === true
      return useConfirmations().request({ ...question, origin: 'desktop' })
    },

    requestDownloadConfirmation(
      turn: RemoteTurn,
      conversationKey: string,
      summaryMarkdown: string,
      closed: Promise<string>,
    ) {
      return askBoth(
        turn,
        { conversationKey, title: t('CHANNEL_DOWNLOAD_QUESTION'), summaryMarkdown },
        summaryMarkdown,
        closed,
      )
    },
  }
}

const isUnderWay = ({ conversationKey = '' }: RemoteTurn) =>
  useOpenChats().chats.get(conversationKey)?.promptUnderWay.value !== undefined
