/**
 * The one place through which the main process tells the window anything. Every notification becomes an event of one
 * numbered stream; beside it the bus keeps what a window that connects or reloads halfway needs to catch up, and hands
 * it out with the number it stands at. Everything here finishes synchronously, so no event falls between the two.
 */
import { createAppError, serializeAppError } from '../../../common/lib/appErrors.ts'
import type { SaidLabel } from '../../../common/lib/codedTexts.ts'
import type { CreateAppErrorInput } from '../../../common/types/errors.ts'
import type {
  KernelActivity,
  KernelEventScope,
  KernelInferenceProfile,
  KernelQueueEvent,
  KernelSnapshot,
  KernelStoredKind,
} from '../../../common/types/kernel.ts'
import type { ApiServiceInformation, BackendServiceName, BackendStatus } from '../../../common/types/services.ts'
import { createAgentTurnEvents } from './agentTurns.ts'
import { createArtifactRunEvents } from './artifactRun.ts'
import { createChatTurnEvents } from './chatTurns.ts'
import { createMediaNarration } from './mediaNarration.ts'
import { createEventStream, type EventStream } from './stream.ts'

export type EventBus = ReturnType<typeof createEventBus>

const GLOBAL = { kind: 'global' } as const

export function createEventBus(stream: EventStream = createEventStream()) {
  const { emitKernelEvent } = stream
  const agentTurns = createAgentTurnEvents(stream)
  const artifactRun = createArtifactRunEvents(stream)
  const chatTurns = createChatTurnEvents(stream)
  const services = new Map<string, ApiServiceInformation>()
  const activities = new Map<string, KernelActivity>()
  let inferenceProfile: KernelInferenceProfile | null = null

  return {
    ...stream,
    ...agentTurns,
    ...artifactRun,
    ...chatTurns,
    ...createMediaNarration(stream),

    emitServiceUpdate(info: ApiServiceInformation) {
      if (info.serviceName) services.set(info.serviceName, info)
      emitKernelEvent({ type: 'service', info }, GLOBAL)
    },

    /** Tells each status that the service publishes, also one that it had before; the returned function ends it. */
    onServiceStatus(service: BackendServiceName, tell: (status: BackendStatus) => void): () => void {
      return stream.onKernelEvent((event) => {
        if (event.type === 'service' && event.info.serviceName === service) tell(event.info.status)
      })
    },

    emitQueueEvent(event: KernelQueueEvent) {
      if (event.kind === 'text') {
        agentTurns.setAgentQueuePosition(event.runKey, event.position)
        chatTurns.setChatTurnQueued(event)
      }
      emitKernelEvent({ type: 'queue-event', ...event }, conversationScope(event.conversationKey))
    },

    emitActivity(action: 'begin' | 'update' | 'end', activity: KernelActivity & SaidLabel) {
      if (action === 'end') activities.delete(activity.id)
      else activities.set(activity.id, activity)
      const { scope } = activity
      emitKernelEvent(
        { type: 'activity', action, activity },
        scope.kind === 'chat' ? { kind: 'chat', conversationKey: scope.conversationKey } : GLOBAL,
      )
    },

    /** Reports a failure that no caller awaits. */
    emitFailure(input: CreateAppErrorInput) {
      const error = serializeAppError(createAppError(input))
      emitKernelEvent({ type: 'error', error }, conversationScope(error.context.conversationKey))
    },

    /** Tells the window what was written, so that it loads it again. */
    emitStored(kind: KernelStoredKind, id?: string) {
      if (kind === 'session' && id !== undefined) agentTurns.forgetEndedAgentTurn(id)
      emitKernelEvent({ type: 'stored', kind, ...(id !== undefined && { id }) }, GLOBAL)
    },

    /** Remembers the last load of a local chat model, which lives in this process only. */
    setInferenceProfileSnapshot(profile: KernelInferenceProfile | null) {
      inferenceProfile = profile
      emitKernelEvent({ type: 'stored', kind: 'inference-profile', inferenceProfile: profile }, GLOBAL)
    },

    getKernelSnapshot(): KernelSnapshot {
      // Taking the chat turns sends what they hold back. Only then does the sequence cover everything that is copied here.
      const openChatTurns = chatTurns.getActiveChatTurns()
      return {
        scope: GLOBAL,
        sequence: stream.getSequence(),
        state: {
          services: [...services.values()],
          agentTurns: agentTurns.getAgentTurns(),
          activeArtifactRun: artifactRun.getActiveArtifactRun(),
          chatTurns: openChatTurns,
          activities: [...activities.values()],
          inferenceProfile,
        },
      }
    },
  }
}

function conversationScope(conversationKey: unknown): KernelEventScope {
  return typeof conversationKey === 'string' && conversationKey ? { kind: 'chat', conversationKey } : GLOBAL
}
