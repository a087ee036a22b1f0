/**
 * The vocabulary of the one ordered event stream from the main process to the window, and the snapshot with which a
 * window that connects halfway catches up: it subscribes, buffers, installs the snapshot taken at `sequence` N and then
 * applies only events whose `seq` is greater than N.
 */
import type { CodedText } from '../lib/codedTexts.ts'
import type { SerializedAppError } from './errors.ts'
import type { AgentTurnState, ArtifactPhase, ArtifactRunOwner, PauseReason, TurnWork } from './lifecycle.ts'
import type { ArtifactRunMode, MediaItem } from './media.ts'
import type { ZmbxUiMessageChunk } from './message.ts'
import type { ApiServiceInformation } from './services.ts'

export type KernelEventScope =
  | { kind: 'global' }
  | {
      kind: 'chat'
      /** For an agent turn's queue events: its agent session id. */
      conversationKey: string
    }
  | {
      kind: 'run'
      /** An agent `turnId`, a media `runId` or a media specialist's `runKey`. */
      runId: string
    }

interface KernelEventEnvelope {
  scope: KernelEventScope
  /** Counts every event of this process run from 1, whatever its scope, also those that no window received. */
  seq: number
}

/* Agent turns */

export interface AgentToolImagePayload {
  type: 'agent-tool-image'
  sessionId: string
  turnId: string
  toolCallId: string
  dataUri: string
  label: string
}

interface AgentTurnStatePayload {
  type: 'agent-turn-state'
  sessionId: string
  turnId: string
  state: AgentTurnState
  /** Only while paused, and only when a reason is known. */
  pauseReason?: PauseReason
}

/* Media runs */

export type ArtifactRunOrigin = 'renderer' | 'agent'

/** Stamped on every event of a media run. */
export interface ArtifactRunTag {
  runId: string
  /** Only `renderer` runs are saved to the gallery. */
  origin?: ArtifactRunOrigin
  owner?: ArtifactRunOwner
}

/** Step `current` of `max`. */
export interface ArtifactProgress {
  current: number
  max: number
}

export type ArtifactOutcome = 'completed' | 'failed' | 'cancelled'

/* Media specialist runs: live progress that no snapshot holds. */

export type MediaAgentEvent =
  | { type: 'phase'; phase: 'planning' | 'running-tool' }
  | { type: 'narration-delta'; kind: 'reasoning' | 'text'; text: string }
  | { type: 'tool-start'; toolCallId: string; toolName: string; input: unknown }
  | { type: 'tool-finish'; toolCallId: string; output: unknown; error?: string }

/* Queues */

/** One step of one entry's life on the orchestrator's queues. */
export interface KernelQueueEvent {
  /** The entry: a `turnId`, a media `runId` or a media request's run key. */
  runKey: string
  kind: 'artifact' | 'media-request' | 'text'
  action: 'enqueued' | 'moved' | 'started' | 'finished' | 'yielded' | 'reclaimed'
  /** How many entries still wait after this one. */
  queueDepth: number
  /** 1-based place among the waiting members; absent once it holds the place. */
  position?: number
  work?: TurnWork
  /** While this member waits: what the member holding the place does. */
  holder?: TurnWork
  /** And for which conversation. */
  holderKey?: string
  origin?: ArtifactRunOrigin
  /** For agent work: the agent session id. */
  conversationKey?: string
  /** The window activity that the submitting tool began for this work. */
  activityId?: string
}

/* Activities: long-running steps that the window's status lines name. */

export type ActivityCategory =
  | 'backend'
  | 'inference'
  | 'rag'
  | 'tools'
  | 'browsing'
  | 'generation'
  | 'setup'
  | 'unknown'
type ActivityScope = { kind: 'global' } | { kind: 'chat'; conversationKey: string } | { kind: 'imageGen' }
export type ActivityState = 'active' | 'done' | 'failed' | 'cancelled'

export interface KernelActivity {
  id: string
  category: ActivityCategory
  label: string
  /** The label with its code, for the window to say it in the user's language. */
  codedLabel?: CodedText
  detail?: string
  /** 0 to 1; absent when there is no measure. */
  progress?: number
  scope: ActivityScope
  state: ActivityState
  parentId?: string
}

/* Stored data and the live chat load */

/** What the main process has written and the window should reload. */
export type KernelStoredKind = 'conversation' | 'session' | 'media' | 'grants' | 'inference-profile'

/** The last successful load of a local chat model; not the model chosen in the settings. */
export interface KernelInferenceProfile {
  serviceName: string
  llmModelName: string
  embeddingModelName?: string
  contextSize?: number
  modelArgs?: string
  /** Whether that load is still the one in use. */
  active: boolean
}

/* The payloads */

export type KernelEventPayload =
  | { type: 'service'; info: ApiServiceInformation }
  | { type: 'agent-chunk'; sessionId: string; turnId: string; chunk: ZmbxUiMessageChunk }
  | {
      type: 'agent-tool-progress'
      sessionId: string
      turnId: string
      toolCallId: string
      toolName: string
      /** All output so far: it replaces the earlier text of the same call. */
      text: string
    }
  | AgentToolImagePayload
  | AgentTurnStatePayload
  | { type: 'agent-turn-done'; sessionId: string; turnId: string }
  | ({
      type: 'artifact-phase'
      phase: ArtifactPhase
      progress?: ArtifactProgress
      error?: string
      coded?: CodedText
    } & ArtifactRunTag)
  | ({ type: 'artifact-item'; item: MediaItem } & ArtifactRunTag)
  | ({ type: 'artifact-done'; state: ArtifactOutcome; error?: string } & ArtifactRunTag)
  | { type: 'chat-chunk'; conversationKey: string; turnId: string; chunk: ZmbxUiMessageChunk }
  | { type: 'chat-turn-done'; conversationKey: string; turnId: string }
  | { type: 'chat-rag'; conversationKey: string; turnId: string; sourceText: string | null }
  | { type: 'media-agent-event'; runKey: string; event: MediaAgentEvent }
  | ({ type: 'queue-event' } & KernelQueueEvent)
  | { type: 'activity'; action: 'begin' | 'update' | 'end'; activity: KernelActivity }
  | { type: 'error'; error: SerializedAppError }
  | {
      type: 'stored'
      kind: KernelStoredKind
      id?: string
      /** Present when `kind` is `inference-profile`; null when no local chat load is live. */
      inferenceProfile?: KernelInferenceProfile | null
    }

type KernelEventType = KernelEventPayload['type']
export type KernelPayloadOf<Type extends KernelEventType> = Extract<KernelEventPayload, { type: Type }>
export type KernelEvent = KernelEventPayload & KernelEventEnvelope
/** One kind of event: `KernelEventOf<'chat-chunk'>`. */
export type KernelEventOf<Type extends KernelEventType> = KernelPayloadOf<Type> & KernelEventEnvelope

/* The snapshot */

export interface AgentTurnSnapshot {
  sessionId: string
  turnId: string
  state: AgentTurnState
  pauseReason?: PauseReason
  /** Its place in the Turn Queue while it waits; 1 starts next. */
  queuePosition?: number
  /** Adjacent deltas of one part are merged into one chunk. */
  chunks: ZmbxUiMessageChunk[]
  /** Latest progress text by tool call id. */
  toolProgress: Record<string, string>
  toolImages: Record<string, AgentToolImagePayload[]>
  /** It is over, but no window has saved its answer yet. */
  ended?: true
}

export interface ArtifactRunSnapshot {
  runId: string
  mode: ArtifactRunMode
  /** The preset's name. */
  workflow: string
  variant?: string
  /** A reconnected window takes over only `renderer` runs: only those registered their items in advance. */
  origin?: ArtifactRunOrigin
  owner?: ArtifactRunOwner
  phase: ArtifactPhase
  progress?: ArtifactProgress
  error?: string
  coded?: CodedText
  /** In registration order, each at its latest state. */
  items: MediaItem[]
}

export interface ChatTurnSnapshot {
  turnId: string
  conversationKey: string
  /** The message that is answered. What is stored behind it is an old answer, which stays until there is a new one. */
  promptId?: string
  /** Where it stands in line for the GPU, while it does. */
  queued?: KernelQueueEvent
  chunks: ZmbxUiMessageChunk[]
}

export interface KernelSnapshotState {
  /** The latest record of each service, in the order in which they first reported. */
  services: ApiServiceInformation[]
  agentTurns: AgentTurnSnapshot[]
  activeArtifactRun: ArtifactRunSnapshot | null
  chatTurns: ChatTurnSnapshot[]
  activities: KernelActivity[]
  inferenceProfile: KernelInferenceProfile | null
}

export interface KernelSnapshot {
  scope: { kind: 'global' }
  /** `seq` of the last event stamped when the snapshot was taken; 0 before any event. */
  sequence: number
  state: KernelSnapshotState
}
