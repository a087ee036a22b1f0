/** What a chat turn needs of the rest of the application. */
import type { ConversationSaveRequest, TurnSearch } from '../../common/types/chat.ts'
import type { CreateAppErrorInput } from '../../common/types/errors.ts'
import type { ZmbxUiMessageChunk } from '../../common/types/message.ts'
import type { Orchestrator } from '../kernel/orchestrator/orchestrator.ts'
import type { ChatRunStart, ChatRunTrace } from '../observability/tracing/runTraces.ts'
import type { ComputeFigures } from './answerMetadata.ts'
import type { ChatModels } from './model/chatModels.ts'
import type { ChatReadiness } from './readiness.ts'
import type { ChatToolBodies } from './tools/toolSet.ts'

/** Nothing while nobody traces. */
export interface ChatTracing {
  chatRun(start: ChatRunStart): ChatRunTrace | undefined
}

export interface ChatTurnDeps {
  models: ChatModels
  readiness: ChatReadiness
  queue: Pick<Orchestrator, 'during' | 'reclaimTurnPlace'>
  events: {
    beginChatTurnSnapshot(conversationKey: string, turnId: string, promptId?: string): void
    emitChatChunk(conversationKey: string, turnId: string, chunk: ZmbxUiMessageChunk): void
    emitChatRag(conversationKey: string, turnId: string, sourceText: string | null): void
    endChatTurn(conversationKey: string, turnId: string): void
    getChatTurnChunks(
      conversationKey: string,
      turnId: string,
    ): { chunks: ZmbxUiMessageChunk[]; sequence: number } | undefined
    emitFailure(failure: CreateAppErrorInput): void
  }
  /** `isAnswered`: the last message is the answer, and not its prompt. */
  saveChatTurnConversation(request: ConversationSaveRequest, turn: { isAnswered: boolean }): Promise<void>
  /** Fails when the picture can't be read. */
  readMediaAsDataUri(url: string): Promise<string>
  /** Fails only when the signal fires: a turn goes on without its documents. */
  retrieveRagForTurn(request: TurnSearch, systemPrompt: string, signal: AbortSignal): Promise<PreparedRag>
  tools: ChatToolBodies
  /** What the running MCP servers want the model to know; may be empty. */
  mcpInstructionsPrompt(): Promise<string>
  figures: ComputeFigures
  tracing?: ChatTracing
}

/** What retrieval makes of a turn's prompt. */
export interface PreparedRag {
  systemPrompt: string
  /** null: the turn answers without documents. */
  sourceText: string | null
}

export interface RunningTurn {
  turnId: string
  /** Fires when the user stops the turn. */
  signal: AbortSignal
  /** It was not the user who has stopped it: the application ends. */
  isCutOff?: boolean
}
