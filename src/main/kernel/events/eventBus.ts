/**
 * The one place through which the main process tells the window anything. Every notification becomes an event of one
 * numbered stream; beside it the bus keeps what a window that connects or reloads halfway needs to catch up, and hands
 * it out with the number it stands at. Everything here finishes synchronously, so no event falls between the two.
 */
import { createAppError, serializeAppError } from '../../../common/lib/appErrors.ts'
import type { SaidLabel } from '../../../common/lib/codedTexts.ts'
import type { CreateAppErrorInput, SerializedAppError } from '../../../common/types/errors.ts'
import type {
  KernelActivity,
  KernelEventScope,
  KernelInferenceProfile,
  KernelQueueEvent,
  KernelSnapshot,
  KernelStoredKind,
} from '../../../common/types/kernel.ts'
import type { ApiServiceInformation } from '../../../common/types/services.ts'
import { forgetEndedAgentTurn, getAgentTurns, setAgentQueuePosition } from './agentTurns.ts'
import { getActiveArtifactRun } from './artifactRun.ts'
import { getActiveChatTurns, setChatTurnQueued } from './chatTurns.ts'
import { emitKernelEvent, getSequence } from './stream.ts'

export {
  beginAgentTurnSnapshot,
  emitAgentChunk,
  emitAgentToolImage,
  emitAgentToolProgress,
  emitAgentTurnDone,
  emitAgentTurnState,
} from './agentTurns.ts'
export { beginArtifactRunSnapshot, emitArtifactDone, emitArtifactItem, emitArtifactPhase } from './artifactRun.ts'
export {
  beginChatTurnSnapshot,
  emitChatChunk,
  emitChatRag,
  endChatTurn,
  getActiveChatTurns,
  getChatTurnChunks,
} from './chatTurns.ts'
export { emitMediaAgentEvent, endMediaAgentRun } from './mediaNarration.ts'
export { getKernelEventWindow, onKernelEvent, setKernelEventWindow } from './stream.ts'

export type EventBus = typeof import('./eventBus.ts')

const GLOBAL = { kind: 'global' } as const

const services = new Map<string, ApiServiceInformation>()
const activities = new Map<string, KernelActivity>()
let inferenceProfile: KernelInferenceProfile | null = null

export function emitServiceUpdate(info: ApiServiceInformation) {
  if (info.serviceName) services.set(info.serviceName, info)
  emitKernelEvent({ type: 'service', info }, GLOBAL)
}

export function emitQueueEvent(event: KernelQueueEvent) {
  if (event.kind === 'text') {
    setAgentQueuePosition(event.runKey, event.position)
    setChatTurnQueued(event)
  }
  emitKernelEvent({ type: 'queue-event', ...event }, conversationScope(event.conversationKey))
}

export function emitActivity(action: 'begin' | 'update' | 'end', activity: KernelActivity & SaidLabel) {
  if (action === 'end') activities.delete(activity.id)
  else activities.set(activity.id, activity)
  const { scope } = activity
  emitKernelEvent(
    { type: 'activity', action, activity },
    scope.kind === 'chat' ? { kind: 'chat', conversationKey: scope.conversationKey } : GLOBAL,
  )
}

function emitError(error: SerializedAppError) {
  emitKernelEvent({ type: 'error', error }, conversationScope(error.context.conversationKey))
}

/** Reports a failure that no caller awaits. */
export function emitFailure(input: CreateAppErrorInput) {
  emitError(serializeAppError(createAppError(input)))
}

/** Tells the window what was written, so that it loads it again. */
export function emitStored(kind: KernelStoredKind, id?: string) {
  if (kind === 'session' && id !== undefined) forgetEndedAgentTurn(id)
  emitKernelEvent({ type: 'stored', kind, ...(id !== undefined && { id }) }, GLOBAL)
}

/** Remembers the last load of a local chat model, which lives in this process only. */
export function setInferenceProfileSnapshot(profile: KernelInferenceProfile | null) {
  inferenceProfile = profile
  emitKernelEvent({ type: 'stored', kind: 'inference-profile', inferenceProfile: profile }, GLOBAL)
}

export function getKernelSnapshot(): KernelSnapshot {
  // Taking the chat turns sends what they hold back. Only then does the sequence cover everything that is copied here.
  const chatTurns = getActiveChatTurns()
  return {
    scope: GLOBAL,
    sequence: getSequence(),
    state: {
      services: [...services.values()],
      agentTurns: getAgentTurns(),
      activeArtifactRun: getActiveArtifactRun(),
      chatTurns,
      activities: [...activities.values()],
      inferenceProfile,
    },
  }
}

function conversationScope(conversationKey: unknown): KernelEventScope {
  return typeof conversationKey === 'string' && conversationKey ? { kind: 'chat', conversationKey } : GLOBAL
}
