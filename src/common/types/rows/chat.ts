/** Chat turns. What the model writes streams on the kernel event stream. */
import type { ChatAnswerPayload, ChatAskPayload } from '../asks.ts'
import type {
  ChatModelConfig,
  ChatSummarizeRequest,
  ChatTurnRequest,
  ChatTurnResumeResult,
  ChatTurnSubmitResult,
} from '../chat.ts'
import {
  invoke,
  push,
  type IpcDataResult,
  type IpcMutationResult,
  type IpcOk,
  type IpcOkWith,
  type IpcRow,
} from '../rows.ts'

export const chatRows = {
  'chat:submitTurn': invoke<[request: ChatTurnRequest], IpcOkWith<ChatTurnSubmitResult>>(),
  'chat:resumeTurn': invoke<[conversationKey: string], ChatTurnResumeResult>(),
  /** Stops the turn only if it is the conversation's running one; succeeds in every case. */
  'chat:cancelTurn': invoke<[conversationKey: string, turnId: string], IpcOk>(),
  /** A title of at most five words. */
  'chat:summarize': invoke<[request: ChatSummarizeRequest], IpcDataResult<string>>(),
  'chat:answer': invoke<[payload: ChatAnswerPayload], void>(),
  'chat:ask': push<ChatAskPayload>(),
} satisfies Record<string, IpcRow>

export const chatLoadRows = {
  setLastChatBackendLoadActive: invoke<[active: boolean], IpcOk>(),
  rememberChatBackendLoad: invoke<[args: NonNullable<ChatModelConfig['readiness']>], IpcMutationResult>(),
} satisfies Record<string, IpcRow>
