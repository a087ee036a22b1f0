/**
 * Chat turns, media runs, consent and notifications. Chunks and progress stream on the kernel event stream. The three
 * pushes are questions; each is answered by an invoke of its own namespace, matched by `requestId` alone.
 */
import type { ChatAnswerPayload, ChatAskPayload, MediaRequestPayload, MediaResponsePayload } from '../asks.ts'
import type { ChatSummarizeRequest, ChatTurnRequest, ChatTurnResumeResult, ChatTurnSubmitResult } from '../chat.ts'
import type { ChannelKind, ChannelMessageOwner, NotificationConfig } from '../homeAgent.ts'
import type { PauseReason } from '../lifecycle.ts'
import type { ArtifactRunOptions, ArtifactRunRequest, ArtifactRunResult } from '../media.ts'
import type {
  DownloadConsentOptions,
  DownloadConsentResult,
  PermissionGrant,
  PermissionGrantOrigin,
  PermissionsPromptPayload,
  PermissionsPromptResponse,
  VramWarningRequest,
} from '../permissions.ts'
import {
  invoke,
  push,
  send,
  type IpcDataResult,
  type IpcMutationResult,
  type IpcOk,
  type IpcOkWith,
  type IpcRow,
} from '../rows.ts'

export const chatChannels = {
  'chat:submitTurn': invoke<[request: ChatTurnRequest], IpcOkWith<ChatTurnSubmitResult>>(),
  'chat:resumeTurn': invoke<[conversationKey: string], ChatTurnResumeResult>(),
  /** Stops the turn only if it is the conversation's running one; succeeds in every case. */
  'chat:cancelTurn': invoke<[conversationKey: string, turnId: string], IpcOk>(),
  /** A title of at most five words. */
  'chat:summarize': invoke<[request: ChatSummarizeRequest], IpcDataResult<string>>(),
  'chat:answer': invoke<[payload: ChatAnswerPayload], void>(),
  'chat:ask': push<ChatAskPayload>(),

  /** Answers when the run has settled. */
  'artifact:run': invoke<[request: ArtifactRunRequest, options?: ArtifactRunOptions], ArtifactRunResult>(),
  /** Without an id, or with an empty one: the run that executes now. */
  'artifact:cancel': invoke<[runId?: string], void>(),
  'artifact:respond': invoke<[payload: MediaResponsePayload], void>(),
  'artifact:request': push<MediaRequestPayload>(),

  /** Succeeds when the download was agreed to and has settled. */
  'permissions:requestDownload': invoke<[models: unknown[], options?: DownloadConsentOptions], DownloadConsentResult>(),
  'permissions:requestVramWarning': invoke<[request: VramWarningRequest], IpcOkWith<{ confirmed: boolean }>>(),
  'permissions:list': invoke<[], IpcOkWith<{ grants: PermissionGrant[] }>>(),
  'permissions:grant': invoke<[key: string, origin: PermissionGrantOrigin], IpcOkWith<{ grant: PermissionGrant }>>(),
  'permissions:revoke': invoke<[key: string], IpcMutationResult>(),
  /** Puts a revoked grant back exactly as it was. */
  'permissions:restore': invoke<[previous: PermissionGrant], IpcOkWith<{ grant: PermissionGrant }>>(),
  'permissions:migrate': invoke<[incoming: Record<string, PermissionGrant>], IpcMutationResult>(),
  'permissions:respond': invoke<[payload: PermissionsPromptResponse], void>(),
  /** A card of the conversation that asks the user opened, or settled. */
  'permissions:awaitingUser': send<[conversationKey: string, waiting: boolean, reason?: PauseReason]>(),
  'permissions:prompt': push<PermissionsPromptPayload>(),

  /** null: no agent session sent that message. */
  'notifications:lookupMessage': invoke<[kind: ChannelKind, ref: string], ChannelMessageOwner | null>(),
  /** Replaces the notifier's whole configuration. */
  'notifications:setConfig': send<[config: NotificationConfig]>(),
} satisfies Record<string, IpcRow>
