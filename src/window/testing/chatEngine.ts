/**
 * The chat engine of the main process as the window meets it: one turn a conversation, answers as kernel events, a last word
 * for each turn. What is said, and when, is up to the test.
 */
import type { ChatTurnRequest } from '../../common/types/chat.ts'
import type { ZmbxUiMessageChunk } from '../../common/types/message.ts'
import type { Answers, FakeHostApi } from './hostApi.ts'

interface FakeTurn {
  turnId: string
  chunks: ZmbxUiMessageChunk[]
}

export interface FakeChatEngine {
  /** What was submitted, in order. */
  requests: ChatTurnRequest[]
  /** Sends chunks of the conversation's turn; without a `start` they go on where the last ones ended. */
  say(key: string, ...chunks: ZmbxUiMessageChunk[]): void
  /** The turn is over and stored. */
  end(key: string): void
  turnIdOf(key: string): string | undefined
}

/** `onTurn` is called when a turn was accepted, `onCancel` when the window asked for its end. */
export function fakeChatEngine(
  host: FakeHostApi,
  { onTurn, onCancel }: { onTurn?(request: ChatTurnRequest, turnId: string): void; onCancel?(key: string): void } = {},
): FakeChatEngine {
  const running = new Map<string, FakeTurn>()
  const requests: ChatTurnRequest[] = []
  let count = 0

  const answers: Answers = {
    'chat:submitTurn': (request) => {
      const key = request.conversationKey
      if (running.has(key)) return { success: false, error: 'A chat turn is already running for this conversation' }
      const turnId = `turn${++count}`
      requests.push(request)
      running.set(key, { turnId, chunks: [] })
      onTurn?.(request, turnId)
      return { success: true, turnId }
    },
    'chat:cancelTurn': (key, turnId) => {
      if (running.get(key)?.turnId === turnId) onCancel?.(key)
      return { success: true }
    },
    'chat:resumeTurn': (key) => {
      const turn = running.get(key)
      return turn ? { success: true, active: true, ...turn, sequence: 0 } : { success: true, active: false }
    },
  }
  host.answer(answers)

  return {
    requests,
    say(key, ...chunks) {
      const turn = running.get(key)
      if (!turn) throw new Error(`No turn runs in ${key}`)
      for (const chunk of chunks) {
        turn.chunks.push(chunk)
        host.emit({ type: 'chat-chunk', conversationKey: key, turnId: turn.turnId, chunk })
      }
    },
    end(key) {
      const turnId = running.get(key)?.turnId
      if (turnId === undefined) return
      running.delete(key)
      host.emit({ type: 'chat-turn-done', conversationKey: key, turnId })
    },
    turnIdOf: (key) => running.get(key)?.turnId,
  }
}

/** The chunks of a plain answer, from its start to its finish. */
export function answerChunks(turnId: string, ...texts: string[]): ZmbxUiMessageChunk[] {
  return [
    {
      type: 'start',
      messageId: `${turnId}-assistant`,
      messageMetadata: { model: 'own/small/small.gguf', timestamp: 1 },
    },
    { type: 'start-step' },
    { type: 'text-start', id: 'text' },
    ...texts.map((delta) => ({ type: 'text-delta' as const, id: 'text', delta })),
    { type: 'text-end', id: 'text' },
    { type: 'finish-step' },
    { type: 'finish' },
  ]
}
