/** What is written in a channel and is no command: a turn in the Home Agent's thread, whose answer goes back there. */
import { isCancellation } from '../../../common/lib/appErrors.ts'
import { base64ToBytes } from '../../../common/lib/base64.ts'
import type { RemoteDocument, RemoteImage } from '../../../common/types/homeAgent.ts'
import type { ToolMedia, ZmbxUiMessage } from '../../../common/types/message.ts'
import type { IndexedDocument } from '../../../common/types/rag.ts'
import type { ChannelAdapter } from '../../lib/channels/adapter.ts'
import { endNote } from '../../lib/chat/endNote.ts'
import { explain } from '../../lib/codedTexts.ts'
import { asModelPicture } from '../../lib/images/drawing.ts'
import { fileToDataUri, saveImageToMediaInput } from '../../lib/images/images.ts'
import { escapeHtml } from '../../lib/markdown/html.ts'
import { t } from '../../lib/texts.ts'
import { until } from '../../lib/whenever.ts'
import { useOpenChats } from '../chat/openChats.ts'
import { queuedLabelOf } from '../chat/queueActivities.ts'
import { useTextInference } from '../chat/textInference.ts'
import { useOpenAiCompatibleChat } from '../chat/turns/openAiCompatibleChat.ts'
import { useModels } from '../models/models.ts'
import { whatIsMissing, whyNotAdded } from '../prompt/documents.ts'
import { streamAnswer } from './answerStream.ts'
import { noteInterruptible, readInterrupted } from './interrupted.ts'
import {
  howToStartAnew,
  relayTurnError,
  reply,
  replyMarkdown,
  reportSilently,
  tell,
  whileTyping,
  type Place,
} from './place.ts'
import { TOLD_OF_QUEUE_AFTER_MS, type RemoteTurn, type RemoteTurns } from './remoteTurns.ts'
import type { RemoteThreads } from './threads.ts'

interface Picture {
  type: 'file'
  mediaType: string
  url: string
  filename: string
}

const DOCUMENTS = ['txt', 'doc', 'docx', 'md', 'pdf'] as const

interface RemoteMessage {
  text: string
  images?: RemoteImage[]
  /** A recording, which is answered aloud as well. */
  fromVoice?: boolean
}

interface RemoteChatOptions {
  threads: RemoteThreads
  turns: RemoteTurns
  isHomeAgentActive(): boolean
  sendMedium(place: Place, medium: ToolMedia): Promise<void>
  speak(place: Place, text: string): Promise<void>
}

export function createRemoteChat({ threads, turns, isHomeAgentActive, sendMedium, speak }: RemoteChatOptions) {
  const lastAnswer = (key: string) => threads.messagesOf(key).findLast(({ role }) => role === 'assistant')

  /** What came of the turn; one that was declined or stopped has no failure, and maybe no answer. */
  async function runTurn(place: Place, key: string, text: string, files: Picture[]) {
    const before = lastAnswer(key)?.id ?? ''
    const forget = noteInterruptible({ kind: place.adapter.kind, meta: place.meta, key, before })
    const failure = await tryTurn(place, key, text, files).finally(forget)
    // Without its thread it was deleted.
    return { failure, message: answerAfter(before, key), isStopped: isStopped(key) ?? true }
  }

  function answerAfter(before: string, key: string): ZmbxUiMessage | undefined {
    const message = lastAnswer(key)
    return message?.id === before ? undefined : message
  }

  /** From here or at the computer. Nothing for a thread that isn't open. */
  const isStopped = (key: string) => useOpenChats().chats.get(key)?.isStopped.value

  async function tryTurn(place: Place, key: string, text: string, files: Picture[]): Promise<unknown> {
    const chat = useOpenAiCompatibleChat()
    const patience = setTimeout(() => {
      const label = queuedLabelOf(key)
      if (label) void tell(place, `⏳ ${escapeHtml(label)}`)
    }, TOLD_OF_QUEUE_AFTER_MS)
    try {
      await chat.generate(text, { conversationKey: key, clearInputs: false, files, channel: place.adapter.kind })
      threads.nameThread(key)
      return chat.consumeTurnError(key)
    } catch (failure) {
      return failure
    } finally {
      clearTimeout(patience)
    }
  }

  /** null: none of them can be shown to the model, and the channel was told why. The question without them is another one. */
  async function takeImages(place: Place, key: string, images: RemoteImage[]): Promise<Picture[] | null> {
    if (images.length === 0) return []
    // Right after the start nobody knows yet what the model can do.
    await useModels().whenReady()
    if (!useTextInference().startTurn(key).modelSupportsVision) {
      await reply(place, t('CHANNEL_NO_VISION'))
      return null
    }
    const { files, complaints } = await keepImages(images, place.adapter.kind)
    if (complaints.size > 0) await reply(place, [...complaints].map((why) => `⚠️ ${escapeHtml(why)}`).join('\n'))
    return files.length > 0 ? files : null
  }

  /** Once nobody else is being answered in the thread, also at the computer. Nothing for a question that isn't asked. */
  async function inTurn<Result>(
    place: Place,
    images: RemoteImage[],
    work: (key: string, files: Picture[]) => Promise<Result>,
  ): Promise<Result | undefined> {
    const prepare = async () => {
      // An answer that went on while the page was loaded anew counts as well.
      await useOpenAiCompatibleChat()
        .whenResumed()
        .catch(() => {})
      const key = threads.bringForward()
      const files = await takeImages(place, key, images)
      if (files) await until(() => !useOpenChats().isBusy(key))
      return { key, files }
    }
    return turns.inLine(place, prepare, async ({ key, files }) => (files ? work(key, files) : undefined))
  }

  /** Streams the answer, with everything that its tools make. */
  async function answer(place: Place, { text, images = [], fromVoice }: RemoteMessage): Promise<void> {
    const ended = await whileTyping(place, (stopTyping) =>
      inTurn(place, images, (key, files) => follow(place, key, stopTyping, () => runTurn(place, key, text, files))),
    )
    if (ended) await finish(place, ended, fromVoice)
  }

  async function follow(
    place: Place,
    key: string,
    stopTyping: () => void,
    run: () => ReturnType<typeof runTurn>,
    previousAnswer?: string,
  ) {
    const messages = () => threads.messagesOf(key)
    const stream = streamAnswer(place, { messages, previousAnswer, sendMedium, log: reportSilently })
    const turn: RemoteTurn = {
      ...place,
      conversationKey: key,
      stop: () => useOpenAiCompatibleChat().stopIn(key),
      checkpoint: stream.checkpoint,
      async end() {
        stopTyping()
        await stream.end()
      },
    }
    return { stream, turn, ...(await turns.during(turn, run)) }
  }

  async function finish(
    place: Place,
    { stream, turn, failure, message, isStopped }: Awaited<ReturnType<typeof follow>>,
    fromVoice = false,
  ): Promise<void> {
    if (!isHomeAgentActive()) {
      // Nobody listens any more; what is on its way still arrives.
      return void stream.flush().catch((error) => reportSilently('homeAgent: ending an answer failed', error))
    }
    const said = stream.text()
    await stream.flush()
    if (isStopped) return void (await reply(place, t('ANSWER_STOPPED')))
    if (failure) return tellFailure(turn, failure)
    await tellCut(place, message)
    if (said && fromVoice) await speak(place, said)
  }

  let interrupted = readInterrupted()
  let goingOn: Promise<boolean> | undefined

  /**
   * The page was loaded anew in the middle of an answer, which has gone on in the main process, and goes on in its channel, too.
   * False: nobody was being answered there.
   */
  async function goOn(adapter: ChannelAdapter): Promise<boolean> {
    if (interrupted?.kind !== adapter.kind) return false
    const answer = interrupted
    const { key, before, meta } = answer
    const place = { adapter, meta }
    const chat = useOpenAiCompatibleChat()
    const rest = async () => {
      await until(() => !useOpenChats().isBusy(key))
      return {
        failure: chat.consumeTurnError(key),
        message: answerAfter(before, key),
        // It may have ended while the page was loading.
        isStopped: isStopped(key) ?? false,
      }
    }
    goingOn ??= (async () => {
      await chat.whenResumed()
      const run = () => rest().finally(noteInterruptible(answer))
      const ended = await whileTyping(place, (stopTyping) => follow(place, key, stopTyping, run, before))
      await finish(place, ended)
      return ended.isStopped || ended.message !== undefined || ended.failure !== undefined
    })().finally(() => (interrupted = undefined))
    return goingOn
  }

  /** The answer as one message, without what tools made. */
  async function answerWhole(place: Place, { text, images = [], fromVoice }: RemoteMessage): Promise<void> {
    await whileTyping(place, async () => {
      const ended = await inTurn(place, images, async (key, files) => {
        const stop = () => useOpenAiCompatibleChat().stopIn(key)
        const turn: RemoteTurn = { ...place, conversationKey: key, stop }
        return { turn, ...(await turns.during(turn, () => runTurn(place, key, text, files))) }
      })
      if (!ended || !isHomeAgentActive()) return
      const { turn, failure, message, isStopped } = ended
      if (isStopped) return void (await reply(place, t('ANSWER_STOPPED')))
      if (failure) return tellFailure(turn, failure)
      const said = message?.parts.map((part) => (part.type === 'text' ? part.text : '')).join('')
      if (said) await replyMarkdown(place, said)
      await tellCut(place, message)
      if (said && fromVoice) await speak(place, said)
    })
  }

  /** Documents aren't read at once: the thread searches them from now on. False: it has none of them, and the channel read why. */
  async function takeDocuments(place: Place, documents: RemoteDocument[]): Promise<boolean> {
    const key = threads.bringForward()
    const [added, refused, complaints]: [string[], string[], string[]] = [[], [], []]
    await whileTyping(place, async () => {
      for (const { filename, data_base64: content } of documents) {
        const name = filename || 'document'
        try {
          const document = await addDocument(key, name, content)
          ;(document ? added : refused).push(name)
          const notice = document && whatIsMissing(document)
          if (notice) complaints.push(notice)
        } catch (error) {
          reportSilently(`homeAgent: adding ${name} failed`, error)
          complaints.push(whyNotAdded(error, name))
        }
      }
    })
    if (added.length > 0) {
      const names = added.map((name) => `• ${escapeHtml(name)}`).join('\n')
      const head = t(added.length === 1 ? 'CHANNEL_DOCUMENTS_ADDED_ONE' : 'CHANNEL_DOCUMENTS_ADDED', {
        count: added.length,
      })
      await reply(place, `${head}\n${names}\n${t('CHANNEL_DOCUMENTS_ASK')}`)
    }
    if (complaints.length > 0) await reply(place, complaints.map((why) => `⚠️ ${escapeHtml(why)}`).join('\n'))
    if (refused.length > 0) {
      await reply(
        place,
        t(refused.length === 1 ? 'CHANNEL_DOCUMENTS_REFUSED_ONE' : 'CHANNEL_DOCUMENTS_REFUSED', {
          count: refused.length,
          types: DOCUMENTS.join(', '),
        }),
      )
    }
    return added.length > 0
  }

  return { answer, answerWhole, goOn, takeDocuments }
}

/** Whoever declined a download has read so already. */
async function tellFailure(turn: RemoteTurn, failure: unknown): Promise<void> {
  if (!isCancellation(failure) && !turn.isTold) await relayTurnError(turn, failure)
}

/** An answer that stops in the middle looks complete, or broken. */
async function tellCut(place: Place, answer: ZmbxUiMessage | undefined): Promise<void> {
  const note = endNote(answer?.metadata, useTextInference().canRaiseContextSize)
  const isFull = answer?.metadata?.cutOff === 'context'
  if (note) await reply(place, escapeHtml(note) + (isFull ? howToStartAnew() : ''))
}

/** Nothing for a file of another kind. */
async function addDocument(key: string, name: string, base64: string): Promise<IndexedDocument | undefined> {
  const type = DOCUMENTS.find((extension) => name.toLowerCase().endsWith(`.${extension}`))
  if (!type) return undefined
  const saved = await hostApi.homeAgent.saveDocument(name, base64)
  if (!saved.success) throw new Error(saved.error)
  const document = { filename: name, filepath: saved.filepath, type, isChecked: true }
  return useTextInference().addDocumentToRagList(document, key)
}

/** Kept where pictures lie that are attached at the computer. */
async function keepImages(images: RemoteImage[], source: string) {
  const [files, complaints] = [new Array<Picture>(), new Set<string>()]
  for (const [index, { mime, data_base64: content }] of images.entries()) {
    try {
      const name = `${source}-${Date.now()}-${index}`
      const picture = await asModelPicture(new File([base64ToBytes(content)], name, { type: mime }))
      const url = await saveImageToMediaInput(await fileToDataUri(picture))
      const extension = picture.type === 'image/jpeg' ? 'jpg' : 'png'
      files.push({ type: 'file', mediaType: picture.type, url, filename: `${name}.${extension}` })
    } catch (error) {
      reportSilently('homeAgent: a picture could not be kept', error)
      complaints.add(explain(error))
    }
  }
  return { files, complaints }
}
