/**
 * What the chat stores ask of stores beside and above them: of each the few members that they use, so that a store can be
 * handed in as it is. Until a neighbour connects, its answers are those of a window without it.
 */
import { shallowReactive } from 'vue'
import type { DescribedTool } from '../../../common/lib/chat/tools/toolSpecs.ts'
import type { AgentSessionRecordWire } from '../../../common/types/agent.ts'
import type { ConversationThreadMeta, MediaAgentCatalog, WorkflowRepairData } from '../../../common/types/chat.ts'
import type { ChannelKind } from '../../../common/types/homeAgent.ts'
import type { ArtifactProgress } from '../../../common/types/kernel.ts'
import type { AgentTurnState, ArtifactPhase, PauseReason } from '../../../common/types/lifecycle.ts'
import type { DownloadModelParam, MediaItem } from '../../../common/types/media.ts'
import type { ZmbxToolName, ZmbxUiMessage } from '../../../common/types/message.ts'
import type { WorkflowModeType } from '../../lib/presets/modes.ts'
import { requestDownload } from '../models/consent.ts'
import type { CloudProvider } from './cloudProviders.ts'
import type { ChatSettings } from './settings/chatSettings.ts'
import type { ListedModel } from './settings/models.ts'

export type ModelReference = Omit<DownloadModelParam, 'model_path'>
export type CheckedModel = DownloadModelParam & { already_loaded: boolean }

/** Which media tools and workflows a turn may use. */
export type MediaToolChoices = Pick<
  ChatSettings,
  'builtinToolEnablement' | 'builtinToolPresetEnablement' | 'builtinToolDefaultPresets'
>

export interface ChatNeighbours {
  models: {
    models: readonly ListedModel[]
    /** One answer for each model, in their order. */
    checkModelAlreadyLoaded(models: ModelReference[]): Promise<CheckedModel[]>
  }
  /** Settles when `models` has its first list. */
  whenModelsListed(): Promise<void>
  modelPreferences: { flagsFor(pathKey: string, modelName: string): { favorite: boolean } }
  cloudMode: {
    isFeatureEnabled: boolean
    providers: readonly CloudProvider[]
    selectedProviderId: string
    selectProvider(id: string): void
  }
  downloads: {
    /** Settles when the models are there; a refusal by the user rejects as a cancellation. */
    requestDownload(models: DownloadModelParam[], options?: { conversationKey?: string }): Promise<void>
    /** Whoever waits under this key, a conversation's or an agent session's, stops waiting. */
    detachGroup(key: string): void
    /** Absent while nobody waits under the key. */
    downloadOf(key: string): { percent: number; queued: boolean } | undefined
  }
  developerSettings: { keepModelsLoaded: boolean }
  homeAgent: { isHomeAgentActive: boolean; homeAgentBaseUrl?: string }
  speech: {
    synthesizeToolAvailable: boolean
    transcriptionAvailable: boolean
    /** What the speech tool's files of a conversation are named after. */
    conversationLabelForTtsFile(
      key: string,
      messages: readonly ZmbxUiMessage[],
      meta: ConversationThreadMeta | undefined,
    ): string
  }
  /** Descriptions only: the tools' bodies run in the main process. */
  chatTools: {
    /** Tools are described, and have settings, before anything can run them. */
    canRun(tool: string): boolean
    /** In the order in which they are offered. */
    zmbxTools(choices: MediaToolChoices): Partial<Record<ZmbxToolName, DescribedTool>>
    homeAgentTools: Record<string, DescribedTool>
    /** Absent: every workflow of the tool is switched off. */
    createToolRepairData(choices: MediaToolChoices): WorkflowRepairData | undefined
    createEditToolRepairData(choices: MediaToolChoices): WorkflowRepairData | undefined
    serializeMediaAgentInner(choices: MediaToolChoices): MediaAgentCatalog | undefined
  }
  /** The chat turn store's live messages, which would bring back what was changed in a conversation. */
  openChats: {
    retitle(key: string, title: string): void
    /** Stops its turn and empties it. */
    clear(key: string): void
    /** Stops its turn, ignores what still arrives and forgets it. */
    drop(key: string): void
    /** A running turn ends by storing the thread as it was at its start; what was stored meanwhile has to be stored again. */
    storeAgain?(key: string): void
    /** What the user asked there and the thread doesn't hold: it waits for its model, or was given back. */
    promptOutside(key: string): ZmbxUiMessage | undefined
    /** In any conversation. */
    isAnswering(): boolean
  }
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
    switchSession(id: string): Promise<void>
    deleteSession(id: string): Promise<void>
    startNew(): Promise<void> | void
    discardHeldAnswer(id: string): void
  }
  agentTasks: { tasks: readonly { id: string; name: string }[] }
  /** Media runs as the tool call sees them that started them. */
  artifactRuns: {
    viewFor(toolCallId: string): ToolMediaView
    /** What a run is doing; nothing when none is open. */
    labelFor(view: ToolMediaView): string | undefined
  }
  gallery: {
    generatedImages: readonly MediaItem[]
    /** null or `new`: the blank canvas. */
    selectedGeneratedImageId: string | null
    selectedEditedImageId: string | null
    selectedVideoId: string | null
    syncSelectedReferenceImage(): void
    deleteImage(id: string): void
    deleteAllImagesForMode(mode: WorkflowModeType): void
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

export function aloneWindow(): ChatNeighbours {
  return {
    models: { models: [], checkModelAlreadyLoaded: async () => [] },
    whenModelsListed: async () => {},
    modelPreferences: { flagsFor: () => ({ favorite: false }) },
    cloudMode: { isFeatureEnabled: false, providers: [], selectedProviderId: 'custom', selectProvider: () => {} },
    downloads: { requestDownload, detachGroup: () => {}, downloadOf: () => undefined },
    developerSettings: { keepModelsLoaded: false },
    homeAgent: { isHomeAgentActive: false },
    speech: {
      synthesizeToolAvailable: false,
      transcriptionAvailable: false,
      conversationLabelForTtsFile: (key) => `chat_${key.slice(-8)}`,
    },
    chatTools: {
      canRun: () => false,
      zmbxTools: () => ({}),
      homeAgentTools: {},
      createToolRepairData: () => undefined,
      createEditToolRepairData: () => undefined,
      serializeMediaAgentInner: () => undefined,
    },
    openChats: {
      retitle: () => {},
      clear: () => {},
      drop: () => {},
      promptOutside: () => undefined,
      isAnswering: () => false,
    },
    agentMode: {
      sessions: {},
      sessionTurns: {},
      unseenTurns: {},
      heldAnswers: {},
      agentPresetName: null,
      sessionScoped: false,
      openSessionId: null,
      switchSession: async () => {},
      deleteSession: async () => {},
      startNew: () => {},
      discardHeldAnswer: () => {},
    },
    agentTasks: { tasks: [] },
    artifactRuns: { viewFor: () => ({ items: [] }), labelFor: () => undefined },
    gallery: {
      generatedImages: [],
      selectedGeneratedImageId: null,
      selectedEditedImageId: null,
      selectedVideoId: null,
      syncSelectedReferenceImage: () => {},
      deleteImage: () => {},
      deleteAllImagesForMode: () => {},
    },
  }
}

/** Read a neighbour where it is used: it may connect late. */
export const chatNeighbours = shallowReactive(aloneWindow())

export function connectChatNeighbours(part: Partial<ChatNeighbours>): void {
  Object.assign(chatNeighbours, part)
}
