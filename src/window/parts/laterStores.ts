/**
 * Stores that are there only when their part has been loaded, as others see them: of each the few members that they use, so
 * that a store can be handed in as it is. `laterStores.agentMode?.openSessionId` is followed by Vue, and nothing until then.
 * That does for what is drawn; whatever leaves the window awaits `whenThere` (loadParts.ts). A part fills in its own with
 * what its `start` returns.
 */
import { shallowReactive } from 'vue'
import type { AgentSessionRecordWire, AgentToolExecuteRequest } from '../../common/types/agent.ts'
import type {
  ChatAskPhase,
  Render3dThumbnailResult,
  SpeechClipPayload,
  SpeechVoiceSelection,
} from '../../common/types/asks.ts'
import type { ConversationThreadMeta } from '../../common/types/chat.ts'
import type { ChannelKind, NotificationRoute } from '../../common/types/homeAgent.ts'
import type { ArtifactProgress } from '../../common/types/kernel.ts'
import type { AgentTurnState, ArtifactPhase, PauseReason, SpeechTurn } from '../../common/types/lifecycle.ts'
import type {
  ComfyDynamicInputWithCurrent,
  DownloadModelParam,
  ImageMediaItem,
  MediaItem,
} from '../../common/types/media.ts'
import type { ZmbxUiMessage } from '../../common/types/message.ts'
import type { RequiredModel } from '../../common/types/preset.ts'
import type { BackendServiceName } from '../../common/types/services.ts'
import type { ModelRef } from '../lib/agents/modelNeeds.ts'
import type { AnswerSessions } from '../lib/channels/answerSessions.ts'
import type { WorkflowModeType } from '../lib/presets/modes.ts'
import type { SessionSettingsBinding } from '../store/chat/settings/perSession.ts'
import type { OpenChat } from '../store/chat/turns/openChat.ts'
import type { RemoteTurnPort, SessionPrompts } from '../store/models/prompts/ports.ts'

export interface LaterStores {
  agentMode: {
    sessions: Readonly<Record<string, AgentSession>>
    sessionTurns: Readonly<Record<string, AgentSessionTurn | undefined>>
    /** Turns that ended while their session wasn't open. */
    unseenTurns: Readonly<Record<string, 'done' | 'failed' | undefined>>
    heldAnswers: Readonly<Record<string, HeldAnswer | undefined>>
    agentPresetName: string | null
    /** The agent preset keeps its settings by session. */
    sessionScoped: boolean
    openSessionId: string | null
    processing: boolean
    /** What of the open session's stored settings can't be used any more, each as a sentence. */
    settingsProblems: readonly string[]
    /** The open session has steps that can be run on the prompt. */
    hasSteps: boolean
    attachments: readonly { name: string }[]
    attachFiles(files: File[]): unknown
    removeAttachment(position: number): void
    switchSession(id: string): Promise<void>
    deleteSession(id: string): Promise<void>
    startNew(): Promise<void> | void
    discardHeldAnswer(id: string): void
    /** Runs a tool of an agent that only the window can run. */
    answerTool(call: AgentToolExecuteRequest): Promise<unknown>
  }
  agentTasks: {
    tasks: readonly { id: string; name: string }[]
    /** The Task whose run holds the session. */
    taskLockingSession(sessionId: string): { id: string; name: string } | undefined
    /** How notifications name a session or the run of a saved agent. */
    sessionLabel(sessionId: string): string
    /** `step` counts from 1. */
    promptRunOf(sessionId: string): { step: number; count: number } | undefined
    stopTask(taskId: string): unknown
    stopPromptRun(sessionId: string): unknown
    runSteps(prompt: string): unknown
  }
  /** How sessions that keep settings of their own hand them to the chat settings. There as soon as agent mode is. */
  sessionSettings: SessionSettingsBinding
  sessionPrompts: SessionPrompts
  answerSessions: AnswerSessions
  /** Media runs, also as the tool call sees them that started them. */
  artifactRuns: {
    isAtWork: boolean
    viewFor(toolCallId: string): ToolMediaView
    /** What a run is doing; nothing when none is open. */
    labelFor(view: ToolMediaView): string | undefined
  }
  /** With the gallery of what was made there. */
  imagePanel: {
    processing: boolean
    /** A stop was asked for, and the run hasn't ended. */
    stopping: boolean
    prompt: string
    requiresUserPrompt: boolean
    isModifiable(setting: string): boolean
    width: number
    height: number
    /** Of the active preset; writing `current` saves it. */
    comfyInputs: readonly ComfyDynamicInputWithCurrent[]
    addReferenceImage(imageUrl: string, mode: 'imageEdit' | 'video'): void
    /** Takes over what is stored for the active preset. */
    loadSettingsForActivePreset(): Promise<void> | void
    generatedImages: readonly MediaItem[]
    /** null or `new`: the blank canvas. */
    selectedGeneratedImageId: string | null
    selectedEditedImageId: string | null
    selectedVideoId: string | null
    syncSelectedReferenceImage(): void
    setBlocked(id: string, isNsfwBlocked: boolean): void
    copyImageAsInputForMode(item: ImageMediaItem, mode: 'imageEdit'): Promise<unknown>
    deleteImage(id: string): void
    deleteAllImagesForMode(mode: WorkflowModeType): void
  }
  homeAgent: {
    notificationRoute: NotificationRoute
    /** Agents in the background say when they fail or wait. */
    autoNotify: boolean
    /** Its service runs, and channels may write. */
    isHomeAgentActive: boolean
    homeAgentBaseUrl?: string
    masterEnabled: boolean
    /** Its service runs. */
    isAvailable: boolean
    /** The key of the thread that a channel writes to; makes one if there is none. */
    ensureActiveRemoteConversation(): string
    channelPrefs: Readonly<Partial<Record<ChannelKind, { verified: boolean }>>>
    hasConfiguredChannel: boolean
    /** A channel is set up that notifications can go to. */
    notificationsReady: boolean
    /** Deletes a channel's configuration with its credentials. */
    clearChannelConfig(kind: ChannelKind): Promise<unknown>
    /** Shows the card on which the user agrees to changed settings. */
    requestSettingsConfirmation(
      conversationKey: string,
      toolCallId: string | undefined,
      summaryMarkdown: string,
    ): Promise<boolean>
    /** A turn that came from a channel runs. */
    isRemoteTurnActive(): boolean
    showRemoteConversation(): void
    remoteTurnPort: RemoteTurnPort
    /** Tells the channels that the application ends. */
    sayGoodbye(): Promise<void>
  }
  /** Those of a workflow that aren't on this computer yet. */
  mediaModels: { getMissingComfyuiBackendModels(required: RequiredModel[]): Promise<DownloadModelParam[]> }
  models3d: { render3dThumbnail(url: string): Promise<Render3dThumbnailResult> }
  speech: {
    synthesizeToolAvailable: boolean
    /** Somebody speaks to the microphone, or listens to an answer. */
    isTalking: boolean
    isRecording: boolean
    /** Those that run now. */
    turns: readonly SpeechTurn[]
    /** Something here is quick enough to read answers aloud. */
    speakRepliesAvailable: boolean
    transcriptionAvailable: boolean
    /** What the speech tool's files of a conversation are named after. */
    conversationLabelForTtsFile(
      key: string,
      messages: readonly ZmbxUiMessage[],
      meta: ConversationThreadMeta | undefined,
    ): string
    /** May ask for a missing voice model. */
    synthesizeClip(request: {
      text: string
      voice: SpeechVoiceSelection
      onPhase(phase: ChatAskPhase): void
    }): Promise<SpeechClipPayload>
    readyTranscriptionForInput(): Promise<unknown>
    transcribe(audio: Blob): Promise<{ text: string }>
    /** The model that each speech tool would ask for at its first use. */
    speechToolModels(): Partial<Record<'synthesizeTextToSpeech' | 'transcribeAudio', ModelRef>>
  }
  speechSetup: {
    /** An endpoint outside this computer is set up for speech to text. */
    hasExternalTranscription: boolean
    /** Where texts are spoken; none: by an endpoint. */
    speakingService: BackendServiceName | undefined
    /** Whether such an endpoint serves: writable. */
    textToSpeechEndpointOn: boolean
    speechToTextEndpointOn: boolean
    /** Looks whether what the chosen engines need is there. Asked whenever work begins after set-up. */
    initialize(): unknown
  }
  directSpeech: {
    /** Speaks a prompt into an answer, where the preset has no language model. False: it was stopped. */
    answerAloud(chat: OpenChat, signal: AbortSignal, text: string): Promise<boolean>
  }
}

export interface ToolMediaView {
  items: readonly MediaItem[]
  /** Of the run that is on its way. */
  phase?: ArtifactPhase
  progress?: ArtifactProgress
}

/** A list of messages is never edited in place. */
export type AgentSession = Omit<AgentSessionRecordWire, 'messages'> & { messages: readonly ZmbxUiMessage[] }

export interface AgentSessionTurn {
  state: AgentTurnState
  queuePosition?: number | null
  pauseReason?: PauseReason
}

/** Came through a channel and waits for the session's turn to end. */
export interface HeldAnswer {
  text: string
  channel: ChannelKind
}

export const laterStores: Partial<LaterStores> = shallowReactive<Partial<LaterStores>>({})
