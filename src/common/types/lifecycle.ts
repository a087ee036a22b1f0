/**
 * What runs, waits and pauses: the states of turns and media runs, and the question that a close asks while work is in
 * flight. Shared by the orchestrator, the close question and the window's dialog.
 */
import type { ArtifactRunMode } from './media.ts'
import type { BackendServiceName } from './services.ts'

/** Where an open agent turn stands in the Turn Queue: waiting for its place, holding it, or waiting on the user. */
export type AgentTurnState = 'queued' | 'running' | 'paused'

export type PauseReasonKind = 'download' | 'vram-warning' | 'confirmation' | 'question'

/** What a paused turn waits on the user for. */
export interface PauseReason {
  kind: PauseReasonKind
  /** The models' names, the preset, or the title of the card that asks. */
  summary?: string
}

/** What a member of the Turn Queue does. */
export type TurnWork = 'agent' | 'chat' | 'summary' | 'generation'

/** The phase of a media run as a whole. */
export type ArtifactPhase =
  | 'queued'
  | 'preparing-backend'
  | 'installing-components'
  /** ComfyUI has work from its own page to do first. */
  | 'waiting-for-comfyui'
  | 'loading-components'
  | 'loading-model'
  | 'running'
  | 'completed'
  | 'failed'
  | 'cancelled'

/** Which surface renders a run's progress. */
export type ArtifactRunOwner =
  | { kind: 'panel' }
  | {
      kind: 'tool'
      toolCallId: string
      /** For a media specialist's run: the delegating `media` call. */
      parentToolCallId?: string
    }

/* In-flight Work: what the user started and what has not finished. */

/** Step `index` (1-based) of `count` is running. */
export interface StepState {
  status: 'step'
  index: number
  count: number
}

export type InFlightWorkState =
  | { status: 'running' }
  | { status: 'paused' }
  | {
      status: 'queued'
      /** How many runs of that kind wait. */
      count?: number
    }
  | StepState

/** `starting`: the models are still being verified, before the first Step exists. */
type TaskRunWorkState = StepState | { status: 'starting' }

/** Without a language model: a file is written down, or a text spoken. */
export type SpeechTurn = 'file-transcription' | 'spoken-text'

export type InFlightWorkItem =
  | { kind: 'agent-turn'; name?: string; state: InFlightWorkState }
  | { kind: 'chat-turn'; name?: string; state: InFlightWorkState }
  | { kind: 'home-agent-turn'; state: InFlightWorkState }
  | { kind: 'media-run'; mode: ArtifactRunMode; state: { status: 'running' } | { status: 'queued'; count: number } }
  | { kind: 'task-run'; taskId: string; sessionId?: string; name?: string; state: TaskRunWorkState }
  | { kind: 'prompt-run'; sessionId: string; name?: string; state: StepState }
  /** Somebody speaks to the microphone. */
  | { kind: 'recording'; state: { status: 'running' } }
  | { kind: SpeechTurn; state: { status: 'running' } }
  | { kind: 'installation'; service: BackendServiceName; state: { status: 'installing' } }

/* The close question. */

export type CloseChoice = 'keep' | 'minimize' | 'quit'
/** `no-window`: there is nobody to ask. */
export type CloseAnswer = CloseChoice | 'no-window'
export type CloseOutcome = 'quit' | 'kept-open'

export interface CloseQuestion {
  /** The first items; the rest is only counted. */
  items: InFlightWorkItem[]
  more: number
}

export interface CloseAskPayload extends CloseQuestion {
  requestId: string
}

export interface CloseAnswerPayload {
  requestId: string
  answer: CloseChoice
}
