/**
 * Events of agent turns, and the log of each open turn that a reloaded window replays. An event of a turn that isn't
 * the open one of its session still goes out, but leaves the log alone.
 */
import type { AgentToolImagePayload, AgentTurnSnapshot, KernelEventScope } from '../../../common/types/kernel.ts'
import type { AgentTurnState, PauseReason } from '../../../common/types/lifecycle.ts'
import type { ZmbxUiMessageChunk } from '../../../common/types/message.ts'
import type { EventStream } from './stream.ts'

interface OpenTurn extends Omit<AgentTurnSnapshot, 'toolProgress' | 'toolImages'> {
  toolProgress: Map<string, string>
  toolImages: Map<string, AgentToolImagePayload[]>
}

export function createAgentTurnEvents({ emitKernelEvent }: EventStream) {
  /** By session: a session has at most one open turn. */
  const openTurns = new Map<string, OpenTurn>()
  /** Only the window saves answers, and it may have been reloading when the turn ended. */
  const unsavedTurns = new Map<string, OpenTurn>()

  function beginAgentTurnSnapshot(sessionId: string, turnId: string) {
    openTurns.delete(sessionId)
    unsavedTurns.delete(sessionId)
    openTurns.set(sessionId, {
      sessionId,
      turnId,
      state: 'queued',
      chunks: [],
      toolProgress: new Map(),
      toolImages: new Map(),
    })
  }

  function emitAgentTurnState(sessionId: string, turnId: string, state: AgentTurnState, pauseReason?: PauseReason) {
    const reason = state === 'paused' && pauseReason ? { pauseReason } : {}
    const turn = openTurn(sessionId, turnId)
    if (turn) {
      delete turn.pauseReason
      Object.assign(turn, { state }, reason)
    }
    emitKernelEvent({ type: 'agent-turn-state', sessionId, turnId, state, ...reason }, runScope(turnId))
  }

  function emitAgentChunk(sessionId: string, turnId: string, chunk: ZmbxUiMessageChunk) {
    const turn = openTurn(sessionId, turnId)
    if (turn) appendMerged(turn.chunks, chunk)
    emitKernelEvent({ type: 'agent-chunk', sessionId, turnId, chunk }, runScope(turnId))
  }

  function emitAgentToolProgress(
    sessionId: string,
    turnId: string,
    toolCallId: string,
    toolName: string,
    text: string,
  ) {
    const turn = openTurn(sessionId, turnId)
    turn?.toolProgress.set(toolCallId, text)
    emitKernelEvent({ type: 'agent-tool-progress', sessionId, turnId, toolCallId, toolName, text }, runScope(turnId))
  }

  function emitAgentToolImage(sessionId: string, turnId: string, toolCallId: string, dataUri: string, label: string) {
    const image: AgentToolImagePayload = { type: 'agent-tool-image', sessionId, turnId, toolCallId, dataUri, label }
    const turn = openTurn(sessionId, turnId)
    turn?.toolImages.set(toolCallId, [...(turn.toolImages.get(toolCallId) ?? []), image])
    emitKernelEvent(image, runScope(turnId))
  }

  function emitAgentTurnDone(sessionId: string, turnId: string) {
    emitKernelEvent({ type: 'agent-turn-done', sessionId, turnId }, runScope(turnId))
    const turn = openTurn(sessionId, turnId)
    if (!turn) return
    openTurns.delete(sessionId)
    if (turn.chunks.length > 0) unsavedTurns.set(sessionId, { ...turn, ended: true })
  }

  /** A window has the session's answers, or has deleted it. */
  function forgetEndedAgentTurn(sessionId: string) {
    unsavedTurns.delete(sessionId)
  }

  /** Keeps an open turn's place in the Turn Queue, so that a reloaded history still shows it. */
  function setAgentQueuePosition(turnId: string, position: number | undefined) {
    for (const turn of openTurns.values()) {
      if (turn.turnId !== turnId) continue
      delete turn.queuePosition
      if (position !== undefined) turn.queuePosition = position
    }
  }

  /** Those that run, and those whose answer no window has saved yet. */
  function getAgentTurns(): AgentTurnSnapshot[] {
    return [...unsavedTurns.values(), ...openTurns.values()].map((turn) => ({
      ...turn,
      chunks: [...turn.chunks],
      toolProgress: Object.fromEntries(turn.toolProgress),
      toolImages: Object.fromEntries(turn.toolImages),
    }))
  }

  function openTurn(sessionId: string, turnId: string): OpenTurn | undefined {
    const turn = openTurns.get(sessionId)
    return turn?.turnId === turnId ? turn : undefined
  }

  return {
    beginAgentTurnSnapshot,
    emitAgentTurnState,
    emitAgentChunk,
    emitAgentToolProgress,
    emitAgentToolImage,
    emitAgentTurnDone,
    forgetEndedAgentTurn,
    setAgentQueuePosition,
    getAgentTurns,
  }
}

function runScope(runId: string): KernelEventScope {
  return { kind: 'run', runId }
}

/** Adjacent deltas of one part become one chunk: the log grows with the parts of a turn, not with its tokens. */
function appendMerged(log: ZmbxUiMessageChunk[], chunk: ZmbxUiMessageChunk) {
  const last = log.at(-1)
  if (last && isDelta(last) && isDelta(chunk) && last.type === chunk.type && last.id === chunk.id) {
    log[log.length - 1] = { ...last, delta: last.delta + chunk.delta }
  } else {
    log.push(chunk)
  }
}

type Delta = Extract<ZmbxUiMessageChunk, { type: 'text-delta' | 'reasoning-delta' }>

function isDelta(chunk: ZmbxUiMessageChunk): chunk is Delta {
  return (
    (chunk.type === 'text-delta' || chunk.type === 'reasoning-delta') &&
    typeof chunk.id === 'string' &&
    typeof chunk.delta === 'string'
  )
}
