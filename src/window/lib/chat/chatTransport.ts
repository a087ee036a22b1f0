/**
 * The road of a chat turn between the window's chat and the main process, which runs the turn: the request goes out as a
 * call, the answer comes back as kernel events. Events may arrive before the call has told which turn it started, and a
 * reloaded window gets some that its replay already holds. So listening comes first, everything is kept until the turn is
 * known, and then passes the same filter as what comes later.
 */
import type { ChatTransport } from 'ai'
import { cloneForIpc } from '../../../common/lib/cloneForIpc.ts'
import type { ChatTurnRequest, ChatTurnResumeResult, ChatTurnSubmitResult } from '../../../common/types/chat.ts'
import type { KernelEvent } from '../../../common/types/kernel.ts'
import type { ZmbxUiMessage, ZmbxUiMessageChunk } from '../../../common/types/message.ts'
import type { IpcFail } from '../../../common/types/rows.ts'
import { failureInWords } from './failureInWords.ts'

export interface KernelChatTransportDeps {
  submitTurn(request: ChatTurnRequest): Promise<({ success: true } & ChatTurnSubmitResult) | IpcFail>
  resumeTurn(conversationKey: string): Promise<ChatTurnResumeResult>
  cancelTurn(conversationKey: string, turnId: string): unknown
  subscribe(listener: (event: KernelEvent) => void): () => void
  /** Sees each chunk just before the chat does, replayed ones too. */
  onChunk?(chunk: ZmbxUiMessageChunk): void
  onRag?(conversationKey: string, sourceText: string | null): void
}

type Listener = (event: KernelEvent) => void

interface Turn {
  turnId: string
  /** What a resumed turn has sent so far, and the number of the last event in it. */
  replay?: ZmbxUiMessageChunk[]
  sequence?: number
}

export function createKernelChatTransport(deps: KernelChatTransportDeps): ChatTransport<ZmbxUiMessage> {
  const listeners = new Set<Listener>()
  let unsubscribe: (() => void) | undefined

  function listen(listener: Listener): () => void {
    listeners.add(listener)
    unsubscribe ??= deps.subscribe((event) => {
      for (const each of listeners) each(event)
    })
    return () => {
      listeners.delete(listener)
      if (listeners.size > 0) return
      unsubscribe?.()
      unsubscribe = undefined
    }
  }

  /** Starts to keep events; `open` makes the stream when the turn is known. */
  function prepareStream(conversationKey: string) {
    let pending: KernelEvent[] = []
    let apply: Listener = (event) => void pending.push(event)
    const stopListening = listen((event) => apply(event))

    function open({ turnId, replay = [], sequence = 0 }: Turn, signal: AbortSignal | undefined) {
      const cancel = () => void deps.cancelTurn(conversationKey, turnId)
      if (signal?.aborted) cancel()
      else signal?.addEventListener('abort', cancel, { once: true })

      return new ReadableStream<ZmbxUiMessageChunk>({
        start(controller) {
          const send = (chunk: ZmbxUiMessageChunk) => {
            deps.onChunk?.(chunk)
            controller.enqueue(failureInWords(chunk))
          }
          replay.forEach(send)
          apply = (event) => {
            if (event.type !== 'chat-chunk' && event.type !== 'chat-rag' && event.type !== 'chat-turn-done') return
            if (event.conversationKey !== conversationKey || event.turnId !== turnId || event.seq <= sequence) return
            if (event.type === 'chat-chunk') send(event.chunk)
            else if (event.type === 'chat-rag') deps.onRag?.(conversationKey, event.sourceText)
            else {
              finish()
              controller.close()
            }
          }
          const kept = pending
          pending = []
          for (const event of kept) apply(event)
        },
        // The chat has enough; the turn itself goes on unless the signal ends it.
        cancel: finish,
      })
    }

    function finish(): void {
      apply = () => {}
      stopListening()
    }

    return { open, stopListening }
  }

  return {
    resumeStreamIsReplay: true,

    async sendMessages({ chatId, messages, trigger, abortSignal, body }) {
      const stream = prepareStream(chatId)
      try {
        const request = { ...body, conversationKey: chatId, trigger, messages } as ChatTurnRequest
        const reply = await deps.submitTurn(cloneForIpc(request))
        if (!reply.success) throw Object.assign(new Error(reply.error), { coded: reply.coded })
        return stream.open(reply, abortSignal)
      } catch (error) {
        stream.stopListening()
        throw error
      }
    },

    async reconnectToStream({ chatId, abortSignal }) {
      const stream = prepareStream(chatId)
      const reply = await deps.resumeTurn(chatId).catch(() => undefined)
      if (reply?.success && reply.active && reply.turnId && reply.chunks) {
        return stream.open({ ...reply, replay: reply.chunks }, abortSignal)
      }
      stream.stopListening()
      return null
    },
  }
}
