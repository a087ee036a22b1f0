/**
 * One conversation that is open for turns, with everything that belongs to it alone: its live messages, what it is busy
 * with, its failure, its sources. Nothing of it is shared with another conversation, so none can disturb another.
 */
import type { FileUIPart } from 'ai'
import { computed, effectScope, ref, shallowReactive, shallowRef, watch } from 'vue'
import { abortable } from '../../../../common/lib/abortable.ts'
import { createCancellation, isCancellation } from '../../../../common/lib/appErrors.ts'
import { saysSomething } from '../../../../common/lib/chat/messageHistory.ts'
import { repairMessages } from '../../../../common/lib/chat/messageRepair.ts'
import type { AppError } from '../../../../common/types/errors.ts'
import type { ZmbxUiMessage, ZmbxUiMessagePart } from '../../../../common/types/message.ts'
import { createKernelChatTransport } from '../../../lib/chat/chatTransport.ts'
import { useActivities } from '../../activities.ts'
import { useConfirmations } from '../../confirmations.ts'
import { modelDownloads } from '../../models/downloads/modelDownloads.ts'
import { useConversations } from '../conversations.ts'
import { useTextInference } from '../textInference.ts'
import { createChatThread } from './chatThread.ts'
import { createChunkObserver } from './chunkObserver.ts'
import type { followMainTurns } from './mainTurns.ts'
import type { ChatTurnExtras } from './request/turnExtras.ts'
import { reportStreamFailure, streamFailureReason } from './turnFailures.ts'

/** A new prompt, or the message whose answer is written anew. */
export type TurnStart = { prompt: ZmbxUiMessage } | { messageId: string }

export type OpenChat = ReturnType<typeof createOpenChat>

export function createOpenChat(key: string, mainTurns: ReturnType<typeof followMainTurns>) {
  const activities = useActivities()
  const conversations = useConversations()
  const observer = createChunkObserver(key, () => useTextInference().completeBackendPreparation(key))
  /** Operations under way; a stopped one isn't any more, though it may take a moment to notice. */
  const running = shallowReactive(new Set<AbortController>())
  const turnError = shallowRef<AppError>()
  /** Why the last turn could not begin. */
  const preparationError = shallowRef<AppError>()
  /** The user has stopped the answer; lasts until the next operation begins. */
  const isStopped = ref(false)
  /** A prompt whose models are still being fetched: it is shown, and joins the thread when it is sent. */
  const waitingPrompt = shallowRef<ZmbxUiMessage>()
  /** A prompt that the main process hasn't taken yet, so a page that closes or reloads now would take it along. */
  const promptUnderWay = shallowRef<ZmbxUiMessage>()
  /** A prompt that was sent and never got into the transcript. */
  const unsentPrompt = shallowRef<{ prompt: ZmbxUiMessage; files: FileUIPart[] }>()
  let ragActivity: string | undefined
  let ragSource: string | null = null
  let exchange: { signal: AbortSignal; settled: Promise<void> } | undefined
  let isAccepted = false
  /** If the turn fails now, the transcript ends with a prompt, and says below it why. */
  let endsWithPrompt = false
  let isEdited = false

  const thread = createChatThread({
    id: key,
    messages: conversations.conversationList[key] ?? [],
    transport: createKernelChatTransport({
      async submitTurn(request) {
        // As they are now: the user may have changed them while the turn was put together.
        const persist = conversations.getThreadFields(key)
        const reply = await hostApi.chat.submitTurn({ ...request, persist })
        if (reply.success) {
          isAccepted = true
          mainTurns.began(key, reply.turnId)
          // A new prompt is stored there now, so it belongs to the conversation here, too. An old one keeps its answer.
          if (request.trigger === 'submit-message') {
            conversations.applyConversationMessages(thread.messages, key)
            promptUnderWay.value = undefined
          }
          endsWithPrompt = conversations.conversationList[key]?.at(-1)?.role === 'user'
        }
        return reply
      },
      resumeTurn: (conversationKey) => hostApi.chat.resumeTurn(conversationKey),
      cancelTurn: (conversationKey, turnId) => hostApi.chat.cancelTurn(conversationKey, turnId),
      subscribe: (listener) => hostApi.onKernelEvent(listener),
      // What comes after a stop belongs to nobody.
      onChunk: (chunk) => running.size > 0 && observer.observe(chunk),
      onRag(_key, sourceText) {
        ragSource = sourceText
        endRagActivity()
      },
    }),
    onError: breakOff,
  })

  const scope = effectScope(true)
  const isBusy = scope.run(() => {
    const busy = computed(() => running.size > 0)
    watch(busy, (isBusyNow) => !isBusyNow && settle(), { flush: 'sync' })
    return busy
  })!

  /** Whatever the turn left behind: a status line that stands still, a question that nobody waits for. */
  function settle(): void {
    observer.settle()
    activities.endScope(
      ({ scope: of, category }) =>
        of.kind === 'chat' && of.conversationKey === key && (category === 'inference' || category === 'tools'),
    )
    useConfirmations().cancelForConversation(key, false)
  }

  /** An answer that had begun says itself why it ended, now and whenever it is read again. Told in passing it would be twice. */
  function breakOff(error: Error): void {
    const answer = thread.messages.at(-1)
    if (answer?.role !== 'assistant' || !saysSomething(answer)) return fail(error, endsWithPrompt)
    turnError.value = reportStreamFailure(error, key, true)
    const metadata = { ...answer.metadata, failure: { text: streamFailureReason(error) } }
    thread.messages = [...thread.messages.slice(0, -1), { ...answer, metadata }]
  }

  function fail(error: unknown, isInTranscript = false): void {
    turnError.value = reportStreamFailure(error, key, isInTranscript)
  }

  /** Counts the conversation as busy while the work lasts. A stop ends it quietly. */
  async function operate(work: (signal: AbortSignal) => Promise<void>): Promise<void> {
    const operation = new AbortController()
    running.add(operation)
    isStopped.value = false
    preparationError.value = undefined
    try {
      await work(operation.signal)
    } catch (error) {
      if (!isCancellation(error)) throw error
    } finally {
      running.delete(operation)
    }
  }

  /** Streams a turn, and answers whether the main process has taken it: only then is its prompt stored. */
  async function converse(signal: AbortSignal, start: TurnStart, extras: ChatTurnExtras): Promise<boolean> {
    if (exchange && !exchange.signal.aborted) {
      fail(new Error('A chat turn is already running for this conversation'))
      return false
    }
    await exchange?.settled
    const [client] = await abortable(Promise.all([thread.client(), mainTurns.ended(key)]), signal)
    isAccepted = false
    endsWithPrompt = false
    await stream(signal, () => {
      if ('messageId' in start) return client.regenerate({ ...start, body: extras })
      endWait(start.prompt)
      return client.sendMessage(start.prompt, { body: extras })
    })
    return isAccepted
  }

  function endWait({ id }: ZmbxUiMessage): void {
    if (waitingPrompt.value?.id === id) waitingPrompt.value = undefined
  }

  async function stream(signal: AbortSignal, start: () => Promise<void>): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>()
    exchange = { signal, settled: promise }
    try {
      await start()
    } finally {
      exchange = undefined
      resolve()
    }
  }

  /** Takes over what a turn has left, also a stopped or failed one. An answer without a word isn't kept, as in the file. */
  function keepResult(): void {
    const last = thread.messages.at(-1)
    const isEmpty = last?.role === 'assistant' && !saysSomething(last)
    const messages = repairMessages(thread.messages.slice(0, isEmpty ? -1 : undefined))
    const answer = messages.at(-1)
    if (answer?.role === 'assistant') {
      const source = ragSource && answer.metadata && { metadata: { ...answer.metadata, ragSource } }
      messages[messages.length - 1] = { ...answer, ...source, parts: answer.parts.map(endThought) }
    }
    ragSource = null
    thread.messages = messages
    conversations.applyConversationMessages(messages, key)
    void saveEdits()
  }

  /** The main process stores the thread at a turn's end as it knows it, so an edit made meanwhile is stored after it. */
  function edit(messages: ZmbxUiMessage[]): void {
    thread.messages = messages
    isEdited ||= exchange !== undefined || mainTurns.isRunning(key)
    void saveEdits()
  }

  /** An edit that the conversations and their files don't know yet. */
  function change(messages: ZmbxUiMessage[]): void {
    edit(messages)
    conversations.updateConversation(thread.messages, key)
  }

  async function saveEdits(): Promise<void> {
    if (!isEdited) return
    await mainTurns.ended(key)
    if (!isEdited || exchange) return
    isEdited = false
    conversations.updateConversation(thread.messages, key)
  }

  function beginRagActivity(label: string): void {
    endRagActivity()
    ragActivity = activities.begin({ category: 'rag', label, scope: { kind: 'chat', conversationKey: key } })
  }

  function endRagActivity(): void {
    if (ragActivity !== undefined) activities.end(ragActivity)
    ragActivity = undefined
  }

  function stop(): void {
    isStopped.value = running.size > 0
    modelDownloads().detachGroup(key)
    for (const operation of running) operation.abort(createCancellation())
    running.clear()
    thread.stop()
    const answer = thread.messages.at(-1)
    if (answer?.role === 'assistant' && mainTurns.isRunning(key)) void addFigures(answer.id)
  }

  /** Of a stopped answer they come when nobody listens to it any more. The main process has them in the file. */
  async function addFigures(answerId: string): Promise<void> {
    const figures = await mainTurns.ended(key)
    const add = (messages: readonly ZmbxUiMessage[]) =>
      messages.map((message) =>
        message.id === answerId ? { ...message, metadata: { ...message.metadata, ...figures } } : message,
      )
    if (!figures) return
    thread.messages = add(thread.messages)
    // It may have been deleted or cleared meanwhile.
    const kept = conversations.conversationList[key]
    if (kept?.some(({ id }) => id === answerId)) conversations.applyConversationMessages(add(kept), key)
  }

  return {
    key,
    thread,
    isBusy,
    isStopped,
    turnError,
    preparationError,
    waitingPrompt,
    endWait,
    promptUnderWay,
    unsentPrompt,
    operate,
    converse,
    keepResult,
    edit,
    change,
    stop,
    beginRagActivity,
    endRagActivity,
    /** Picks up the turn that the main process still runs. */
    resume: (signal: AbortSignal) => stream(signal, async () => (await thread.client()).resumeStream()),
    reasoningInProgress: observer.reasoningInProgress,
    reasoningStartedAt: observer.reasoningStartedAt,
    close() {
      stop()
      scope.stop()
    },
  }
}

/** Of a thought that was stopped nobody hears the end. It lasted until now, as whoever watched has seen. */
function endThought(part: ZmbxUiMessagePart): ZmbxUiMessagePart {
  if (part.type !== 'reasoning' || part.state !== 'streaming' || !part.providerMetadata?.zmbx) return part
  const zmbx = { ...part.providerMetadata.zmbx, reasoningFinished: Date.now() }
  return { ...part, state: 'done', providerMetadata: { ...part.providerMetadata, zmbx } }
}
