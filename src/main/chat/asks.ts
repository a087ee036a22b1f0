/**
 * Questions to the window. Tools run in this process, but the speech engines, the confirmation card, the live settings
 * and the 3D renderer live in the window. Any number of questions may be open, and none has a time limit: a user answers
 * when they like, or the turn is stopped.
 */
import { randomUUID } from 'node:crypto'
import type {
  ChatAnswerPayload,
  ChatAskBody,
  ChatAskPayload,
  ChatAskPhase,
  ChatAskResults,
} from '../../common/types/asks.ts'
import type { ShellWindow } from '../../shell/types.ts'

export interface ChatAskDeps {
  getWindow(): Pick<ShellWindow, 'push' | 'destroyed'> | undefined
  send(window: Pick<ShellWindow, 'push'>, payload: ChatAskPayload): void
  /** What the window asks its user meanwhile pauses that conversation's turn. */
  whileRendererAnswers<Result>(conversationKey: string | undefined, ask: () => Promise<Result>): Promise<Result>
}

export interface ChatAskOptions {
  onPhase?(phase: ChatAskPhase): void
  abortSignal?: AbortSignal
  /** A conversation's key or an agent session's id. */
  conversationKey?: string
}

interface Question {
  resolve(result: unknown): void
  reject(error: Error): void
  onPhase?(phase: ChatAskPhase): void
}

const CANCELLED = 'The turn was cancelled'

export function createChatAsks({ getWindow, send, whileRendererAnswers }: ChatAskDeps) {
  const open = new Map<string, Question>()

  async function askRenderer<Kind extends ChatAskBody['kind']>(
    body: Extract<ChatAskBody, { kind: Kind }>,
    { onPhase, abortSignal, conversationKey }: ChatAskOptions = {},
  ): Promise<ChatAskResults[Kind]> {
    if (abortSignal?.aborted) throw new Error(CANCELLED)
    const window = getWindow()
    if (!window || window.destroyed) throw new Error('No renderer window available for the request')

    const requestId = randomUUID()
    const { promise, resolve, reject } = Promise.withResolvers<unknown>()
    const cancel = () => reject(new Error(CANCELLED))
    abortSignal?.addEventListener('abort', cancel)
    open.set(requestId, { resolve, reject, onPhase })
    try {
      // The window answers each kind with the result that belongs to it.
      return await whileRendererAnswers(conversationKey, () => {
        send(window, { ...body, requestId })
        return promise as Promise<ChatAskResults[Kind]>
      })
    } finally {
      open.delete(requestId)
      abortSignal?.removeEventListener('abort', cancel)
    }
  }

  /** A late answer finds no question and changes nothing. */
  function handleChatAnswer(payload: ChatAnswerPayload) {
    const question = open.get(payload?.requestId)
    if (!question) return
    if ('progress' in payload) {
      if (payload.phase) question.onPhase?.(payload.phase)
    } else if ('error' in payload) {
      question.reject(new Error(payload.error))
    } else {
      question.resolve(payload.result)
    }
  }

  /** The window that was asked is gone. */
  function rejectAllChatAsks(reason: string) {
    for (const question of open.values()) question.reject(new Error(reason))
  }

  return { askRenderer, handleChatAnswer, rejectAllChatAsks }
}
