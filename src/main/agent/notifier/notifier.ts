/**
 * The one sender of messages from agents to a user who is away from the computer. Agents send some themselves; others go
 * by themselves, when a session that nobody looks at waits for its user or fails. A turn that the user has started with an
 * answer on a channel reports back there, whatever is set.
 */
import { resolve } from 'node:path'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { notificationSessionLabel } from '../../../common/lib/channels/sessionLabel.ts'
import { fillTemplate } from '../../../common/lib/fillTemplate.ts'
import type { AgentAnswerOrigin } from '../../../common/types/agent.ts'
import type { ChannelKind, NotificationConfig } from '../../../common/types/homeAgent.ts'
import type { PauseReason } from '../../../common/types/lifecycle.ts'
import type { EventBus } from '../../kernel/events/eventBus.ts'
import { realPathOf } from '../../kernel/files/folderPaths.ts'
import type { UserData } from '../../persist/userData.ts'
import type { GeneratedMedia } from '../files/generatedMedia.ts'
import type { AgentTurnEnd } from '../turns/turnEnds.ts'
import { answerable, layOut } from './answering.ts'
import { channelMediaOf, readAttachments, type AttachmentDeps, type ChannelMedia } from './attachments.ts'
import type { ChannelMessage, NotificationChannel } from './channel.ts'
import { createTyping } from './typing.ts'

interface NotifierDeps
  extends
    AttachmentDeps,
    Pick<GeneratedMedia, 'onGeneratedMedia'>,
    Pick<UserData['agentSessions'], 'readAgentSessionTitle'>,
    Pick<UserData['agentTasks'], 'readAgentTasks'>,
    Pick<UserData['channelMessages'], 'recordChannelMessage'>,
    Pick<EventBus, 'onKernelEvent'> {
  channel: NotificationChannel
  /** Neither hidden nor minimized. */
  isWindowShown(): Promise<boolean>
  /**
   * Gives back the call that unsubscribes, which startAutoNotifications collects with the other
   * two.
   */
  onAgentTurnEnd(listener: (end: AgentTurnEnd) => void): () => void
}

interface NotificationOptions {
  /**
   * Gives the message its header, ties answers back to the session, and finds the answer turn
   * whose channel it goes to. Without it the text goes out bare and unrecorded.
   */
  sessionId?: string
  /** Relative to the workspace. */
  attachments?: { workspaceDir: string; paths: string[] }
}

/**
 * Delivered may still mean incomplete: fileNotSentReason then lists the documents that the channel
 * refused after an earlier message.
 */
type NotificationDelivery = { delivered: true; fileNotSentReason?: string } | { delivered: false; reason: string }

/**
 * Lives in answerTurns from noteAnswerTurn until the end of its turn has been told. While it is
 * there, its channel and replyTo go before the configured channel.
 */
interface AnswerTurn extends AgentAnswerOrigin {
  turnId: string
  /** The real path, without symbolic links. */
  workspaceDir: string
  /** Absolute paths of what the turn's tools have made, and of what was sent already. */
  media: string[]
  attached: Set<string>
}

/**
 * Media is one item ready to send, attachments are paths still to be read. Callers give one or the
 * other, as compose makes a single message of media and lays out no files beside it.
 */
interface Body {
  text: string
  media?: ChannelMedia
  attachments?: NotificationOptions['attachments']
}

export type Notifier = ReturnType<typeof createNotifier>

const SOURCE = 'notifier'
/** Telegram refuses messages over 4096 letters, and the header needs room too. */
const LONGEST_REPLY = 3800

/**
 * Holds until the first setNotificationConfig. Since deliver refuses while homeAgentEnabled is
 * false, these empty templates don't reach a channel.
 */
const SILENT: NotificationConfig = {
  homeAgentEnabled: false,
  notificationChannel: null,
  autoNotify: false,
  sessionInView: null,
  realShellSessions: [],
  templates: {
    header: '',
    paused: '',
    pauseReason: '',
    pauseKinds: { download: '', 'vram-warning': '', confirmation: '', question: '' },
    failed: '',
    sessionLabel: '',
    taskLabel: '',
    untitled: '',
    answerButton: '',
    answerOnComputer: '',
    answerInThread: '',
    answerByReply: '',
  },
}

/**
 * Everything leaves through deliver, which picks the channel, composes the messages and sends them
 * in order. Texts get there by way of sendNotification, the media of a reply directly. The config
 * and answerTurns are shared by all of these and read when needed, so a change during an await
 * counts for what follows.
 */
export function createNotifier(deps: NotifierDeps) {
  const { channel, log } = deps
  const warn = (message: string) => log.warn(message, SOURCE)
  let config = SILENT
  /** By session. */
  const answerTurns = new Map<string, AnswerTurn>()
  const typing = createTyping(channel, warn)

  async function sendNotification(text: string, options: NotificationOptions = {}): Promise<NotificationDelivery> {
    const { sessionId, attachments } = options
    // A failure comes back as a value, because deliver turns errors into a reason.
    const sent = await deliver({ text, attachments }, sessionId)
    if (!sent.delivered) warn(`notification not delivered: ${sent.reason}`)
    else if (sessionId !== undefined && attachments) {
      // Keeps reply from sending these files once more at the end of the turn. Both lists hold
      // resolved paths, so out/a.png in /w is /w/out/a.png in either.
      const attached = answerTurns.get(sessionId)?.attached
      for (const path of attachments.paths) attached?.add(resolve(attachments.workspaceDir, path))
    }
    return sent
  }

  async function deliver(body: Body, sessionId?: string): Promise<NotificationDelivery> {
    const answer = sessionId === undefined ? undefined : answerTurns.get(sessionId)
    // An answer turn reports to the channel that the answer came from, even if another one or none
    // is configured. Only Home Agent being off stops it.
    const kind = answer?.channel ?? config.notificationChannel
    if (!config.homeAgentEnabled) return { delivered: false, reason: 'Home Agent is off' }
    if (!kind) return { delivered: false, reason: 'no Notification Channel set up' }
    try {
      // The inner await lets a rejection of send land in the catch below; returned without it, the
      // promise would reject at the caller.
      return await send(await compose(body, kind, answer?.replyTo, sessionId), kind, sessionId)
    } catch (error) {
      return { delivered: false, reason: extractMessage(error) }
    }
  }

  async function compose(
    { text, media, attachments }: Body,
    kind: ChannelKind,
    replyTo: string | undefined,
    sessionId?: string,
  ): Promise<ChannelMessage[]> {
    // Files are read before anything is sent, so an error here leaves no half of a notification on
    // the channel.
    const files = attachments ? await readAttachments(attachments.workspaceDir, attachments.paths, kind, deps) : []
    const title = sessionId === undefined ? '' : await labelOf(sessionId)
    // A document goes without a header, other media and texts of a session have one.
    const hasHeader = sessionId !== undefined && media?.kind !== 'document'
    const header = hasHeader ? fillTemplate(config.templates.header, { title }) : ''
    const message: ChannelMessage = {
      text: [header, text].filter(Boolean).join('\n'),
      ...(replyTo !== undefined && { replyTo }),
      ...(media && { media }),
    }
    return media ? [message] : layOut(kind, answerable(config, kind, message, sessionId, title), files)
  }

  /** In order. The file of a 3D model may be refused; its picture has told the user what it is. */
  async function send(
    messages: ChannelMessage[],
    kind: ChannelKind,
    sessionId?: string,
  ): Promise<NotificationDelivery> {
    // The first message has to arrive, and later ones too unless they are documents. With text,
    // picture and document, a refused document still counts as delivered, while a refused picture
    // ends the loop, and the document isn't tried.
    const refused: string[] = []
    for (const [index, message] of messages.entries()) {
      const sent = await channel.send(kind, message)
      if (sent.success) await record(kind, sent.ref, sessionId)
      else if (index > 0 && message.media?.kind === 'document') refused.push(`${message.media.filename}: ${sent.error}`)
      else return { delivered: false, reason: index > 0 ? `${sent.error} ${arrivedBefore(message)}` : sent.error }
    }
    return { delivered: true, ...(refused.length > 0 && { fileNotSentReason: refused.join('; ') }) }
  }

  // Links the sent message to its session. Problems are only logged: the user already has the
  // message, and an error thrown from here would make deliver report it as not delivered.
  async function record(kind: ChannelKind, ref: string | undefined, sessionId?: string) {
    if (sessionId === undefined) return
    if (ref === undefined) return warn(`${kind} returned no message ref; an Answer to it reaches Home Agent`)
    try {
      await deps.recordChannelMessage(kind, ref, sessionId)
    } catch (error) {
      warn(`notification not recorded: ${extractMessage(error)}`)
    }
  }

  async function labelOf(sessionId: string): Promise<string> {
    // Unreadable tasks count as none, and the session's own title is used. If reading that title
    // fails, the error goes up to deliver and nothing is sent.
    const tasks = await deps.readAgentTasks().catch(() => [])
    const isTask = tasks.some(({ activeRun }) => activeRun?.sessionId === sessionId)
    const title = isTask ? '' : await deps.readAgentSessionTitle(sessionId)
    return notificationSessionLabel(config.templates, sessionId, title, tasks)
  }

  /** A turn that a user's answer has started. */
  function noteAnswerTurn(
    { sessionId, turnId, workspaceDir }: { sessionId: string; turnId: string; workspaceDir: string },
    origin: AgentAnswerOrigin,
  ) {
    // An earlier turn may have left a sign on another channel, and typing.start does nothing for a
    // session that already shows one.
    typing.stop(sessionId)
    const realFolder = realPathOf(workspaceDir)
    answerTurns.set(sessionId, { ...origin, turnId, workspaceDir: realFolder, media: [], attached: new Set() })
  }

  // Both ids must match, so a late event of an earlier turn doesn't touch the turn that has
  // replaced it.
  function answerTurnOf(sessionId: string, turnId: string): AnswerTurn | undefined {
    const turn = answerTurns.get(sessionId)
    return turn?.turnId === turnId ? turn : undefined
  }

  async function notifiesByItself(sessionId: string, turnId: string): Promise<boolean> {
    if (answerTurnOf(sessionId, turnId)) return true
    // Silent only if the user can see the session now: with the session in view but the window
    // minimized, the message goes out. The window is asked about only when its state decides.
    return config.autoNotify && !(config.sessionInView === sessionId && (await deps.isWindowShown()))
  }

  async function tellPause(sessionId: string, turnId: string, reason: PauseReason | undefined) {
    // The channel asks about a download itself.
    if (reason?.kind === 'download' || !(await notifiesByItself(sessionId, turnId))) return
    const { templates } = config
    // A pause without a reason is told as a question. With a summary, kind and summary first fill
    // pauseReason, and the result becomes the reason in the paused template.
    const kind = templates.pauseKinds[reason?.kind ?? 'question']
    const why = reason?.summary ? fillTemplate(templates.pauseReason, { kind, summary: reason.summary }) : kind
    await sendNotification(fillTemplate(templates.paused, { reason: why }), { sessionId })
  }

  async function tellEnd(end: AgentTurnEnd, answer: AnswerTurn | undefined) {
    const { sessionId, turnId } = end
    if (end.outcome === 'failed') {
      if (!(await notifiesByItself(sessionId, turnId))) return
      // Trailing full stops go, Latin or Chinese, so the template decides what follows: "Timed
      // out..." becomes "Timed out".
      const error = end.error.trim().replace(/[.。]+$/, '')
      await sendNotification(fillTemplate(config.templates.failed, { error }), { sessionId })
    } else if (end.outcome === 'completed' && answer) await reply(sessionId, answer, end.reply)
  }

  async function reply(sessionId: string, { media, attached }: AnswerTurn, text: string | undefined) {
    // An empty reply sends no text, but the media below still go.
    if (text) await sendNotification(shorten(text), { sessionId })
    for (const file of media.filter((path) => !attached.has(path))) {
      // Stays empty if the file can't be read, so the loop goes on with the next file.
      let items: ChannelMedia[] = []
      try {
        items = await channelMediaOf(file, deps)
      } catch (error) {
        warn(`generated media not readable: ${extractMessage(error)}`)
      }
      for (const item of items) {
        const sent = await deliver({ text: '', media: item }, sessionId)
        if (!sent.delivered) warn(`answer media not delivered: ${sent.reason}`)
      }
    }
  }

  /** Gives the call that ends them. */
  function startAutoNotifications(): () => void {
    // Turns whose present pause has been told. Repeated paused events stay quiet, and any other
    // state makes the next pause count as new.
    const paused = new Set<string>()
    const endings = [
      deps.onGeneratedMedia((workspaceDir, paths) => {
        // The event names a folder and no session, so each answer turn working there gets the
        // files. Real paths are compared because the folder may be reached through a symbolic
        // link.
        for (const turn of answerTurns.values()) {
          if (turn.workspaceDir !== realPathOf(workspaceDir)) continue
          turn.media.push(...paths.map((path) => resolve(workspaceDir, path)))
        }
      }),
      deps.onAgentTurnEnd((end) => {
        const { sessionId, turnId } = end
        const answer = answerTurnOf(sessionId, turnId)
        if (answer) typing.stop(sessionId)
        // The entry has to outlast tellEnd, as deliver looks up the channel and replyTo in it. It
        // is deleted only if it is still the same object, since a new answer may have put its own
        // turn there meanwhile.
        void tellEnd(end, answer)
          .catch((error) => warn(`turn-end notification failed: ${extractMessage(error)}`))
          .finally(() => answer && answerTurns.get(sessionId) === answer && answerTurns.delete(sessionId))
      }),
      deps.onKernelEvent((event) => {
        if (event.type === 'agent-turn-done') paused.delete(event.turnId)
        if (event.type !== 'agent-turn-state') return
        const { sessionId, turnId, state, pauseReason } = event
        const answer = answerTurnOf(sessionId, turnId)
        if (answer) {
          if (state === 'running') typing.start(sessionId, answer.channel)
          else typing.stop(sessionId)
        }
        if (state !== 'paused') paused.delete(turnId)
        else if (!paused.has(turnId)) {
          // Added before the first await, so a second event during the sending finds it.
          paused.add(turnId)
          void tellPause(sessionId, turnId, pauseReason).catch((error) =>
            warn(`pause notification failed: ${extractMessage(error)}`),
          )
        }
      }),
    ]
    return () => {
      // Listeners go first, or an event could start a new sign after stopAll.
      for (const end of endings) end()
      typing.stopAll()
    }
  }

  return {
    setNotificationConfig(next: NotificationConfig) {
      // A copy, so later changes to the caller's object have no effect until it is set again.
      config = structuredClone(next)
    },
    sendNotification,
    /** Where notifications go by themselves. One that can't be delivered is in the log. */
    tellAwayUser(text: string) {
      // Carries no session, so it goes to the configured channel without a header. Nothing needs
      // catching, as a failed delivery doesn't reject.
      if (config.autoNotify) void sendNotification(text)
    },
    noteAnswerTurn,
    startAutoNotifications,
  }
}

/** Whoever isn't told sends all of it again. */
function arrivedBefore({ media }: ChannelMessage): string {
  return `(everything before ${media?.filename} has arrived)`
}

/** Half an emoji would be refused. */
function shorten(text: string): string {
  if (text.length <= LONGEST_REPLY) return text
  // The upper six bits 110110 mark the first half of a surrogate pair. If an emoji takes places
  // 3799 and 3800, the cut moves back to 3799 and drops it whole.
  const cutsPair = text.charCodeAt(LONGEST_REPLY - 1) >> 10 === 0b110110
  return `${text.slice(0, cutsPair ? LONGEST_REPLY - 1 : LONGEST_REPLY)}…`
}
