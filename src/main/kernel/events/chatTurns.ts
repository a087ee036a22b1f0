/**
 * The stream of chat turns. A model answers token by token; deltas of one message part leave together, at most 32 ms
 * after the first, and never behind the chunk that follows them. Each open turn keeps what went out, so a reloaded
 * window can replay it and go on from the sequence number it was taken at.
 */
import type { ChatTurnSnapshot, KernelEventScope, KernelQueueEvent } from '../../../common/types/kernel.ts'
import type { ZmbxUiMessageChunk } from '../../../common/types/message.ts'
import type { EventStream } from './stream.ts'

type Delta = Extract<ZmbxUiMessageChunk, { type: 'text-delta' | 'reasoning-delta' }>

interface OpenTurn {
  snapshot: ChatTurnSnapshot
  held?: { delta: Delta; timer: NodeJS.Timeout }
}

const CHAT_DELTA_FLUSH_MS = 32

export function createChatTurnEvents({ emitKernelEvent, getSequence }: EventStream) {
  const openTurns = new Map<string, OpenTurn>()

  function beginChatTurnSnapshot(conversationKey: string, turnId: string, promptId?: string) {
    const key = turnKey(conversationKey, turnId)
    clearTimeout(openTurns.get(key)?.held?.timer)
    openTurns.delete(key)
    openTurns.set(key, { snapshot: { conversationKey, turnId, promptId, chunks: [] } })
  }

  function setChatTurnQueued(event: KernelQueueEvent) {
    const turn = event.conversationKey && openTurns.get(turnKey(event.conversationKey, event.runKey))
    if (!turn) return
    if (event.position === undefined) delete turn.snapshot.queued
    else turn.snapshot.queued = event
  }

  function emitChatChunk(conversationKey: string, turnId: string, chunk: ZmbxUiMessageChunk) {
    const turn = openTurns.get(turnKey(conversationKey, turnId))
    if (!turn) {
      sendChunk(conversationKey, turnId, chunk)
    } else if (chunk.type === 'text-delta' || chunk.type === 'reasoning-delta') {
      hold(turn, chunk)
    } else {
      flush(turn)
      logAndSend(turn, chunk)
    }
  }

  /** The sources that were found for the turn, before its first token. */
  function emitChatRag(conversationKey: string, turnId: string, sourceText: string | null) {
    emitKernelEvent({ type: 'chat-rag', conversationKey, turnId, sourceText }, chatScope(conversationKey))
  }

  function endChatTurn(conversationKey: string, turnId: string) {
    const key = turnKey(conversationKey, turnId)
    const turn = openTurns.get(key)
    if (turn) flush(turn)
    openTurns.delete(key)
    emitKernelEvent({ type: 'chat-turn-done', conversationKey, turnId }, chatScope(conversationKey))
  }

  /** What a running turn has sent so far, and the sequence number at which to go on; nothing for a turn not running. */
  function getChatTurnChunks(
    conversationKey: string,
    turnId: string,
  ): { chunks: ZmbxUiMessageChunk[]; sequence: number } | undefined {
    const turn = openTurns.get(turnKey(conversationKey, turnId))
    if (!turn) return undefined
    flush(turn)
    return { chunks: [...turn.snapshot.chunks], sequence: getSequence() }
  }

  function getActiveChatTurns(): ChatTurnSnapshot[] {
    return [...openTurns.values()].map((turn) => {
      flush(turn)
      return { ...turn.snapshot, chunks: [...turn.snapshot.chunks] }
    })
  }

  function hold(turn: OpenTurn, delta: Delta) {
    const { held } = turn
    if (held?.delta.type === delta.type && held.delta.id === delta.id) {
      held.delta = joinDeltas(held.delta, delta)
    } else {
      flush(turn)
      turn.held = { delta, timer: setTimeout(() => flush(turn), CHAT_DELTA_FLUSH_MS) }
    }
  }

  function flush(turn: OpenTurn) {
    const { held } = turn
    if (!held) return
    clearTimeout(held.timer)
    delete turn.held
    logAndSend(turn, held.delta)
  }

  function logAndSend(turn: OpenTurn, chunk: ZmbxUiMessageChunk) {
    turn.snapshot.chunks.push(chunk)
    sendChunk(turn.snapshot.conversationKey, turn.snapshot.turnId, chunk)
  }

  function sendChunk(conversationKey: string, turnId: string, chunk: ZmbxUiMessageChunk) {
    emitKernelEvent({ type: 'chat-chunk', conversationKey, turnId, chunk }, chatScope(conversationKey))
  }

  return {
    beginChatTurnSnapshot,
    setChatTurnQueued,
    emitChatChunk,
    emitChatRag,
    endChatTurn,
    getChatTurnChunks,
    getActiveChatTurns,
  }
}

/** Reasoning deltas carry when their block started and last went on: the joined one spans both. */
function joinDeltas(held: Delta, next: Delta): Delta {
  const joined: Delta = { ...held, delta: held.delta + next.delta }
  const heldTimes = held.providerMetadata?.zmbx
  const nextTimes = next.providerMetadata?.zmbx
  if (heldTimes || nextTimes) {
    const started = heldTimes?.reasoningStarted
    joined.providerMetadata = {
      ...held.providerMetadata,
      zmbx: { ...nextTimes, ...(started !== undefined && { reasoningStarted: started }) },
    }
  }
  return joined
}

function turnKey(conversationKey: string, turnId: string): string {
  return `${conversationKey}::${turnId}`
}

function chatScope(conversationKey: string): KernelEventScope {
  return { kind: 'chat', conversationKey }
}
