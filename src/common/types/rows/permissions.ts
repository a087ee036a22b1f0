/** Consent: cards that ask the user, and what was granted for good. */
import type { PauseReason } from '../lifecycle.ts'
import type {
  DownloadConsentOptions,
  DownloadConsentResult,
  PermissionGrant,
  PermissionGrantOrigin,
  PermissionsPromptPayload,
  PermissionsPromptResponse,
  VramWarningRequest,
} from '../permissions.ts'
import { invoke, lockable, push, send, type IpcMutationResult, type IpcOkWith, type IpcRow } from '../rows.ts'

export const permissionsRows = {
  /** Succeeds when the download was agreed to and has settled. */
  'permissions:requestDownload': invoke<[models: unknown[], options?: DownloadConsentOptions], DownloadConsentResult>(),
  'permissions:requestVramWarning': invoke<[request: VramWarningRequest], IpcOkWith<{ confirmed: boolean }>>(),
  'permissions:list': invoke<[], IpcOkWith<{ grants: PermissionGrant[] }>>(),
  'permissions:grant':
    lockable(invoke<[key: string, origin: PermissionGrantOrigin], IpcOkWith<{ grant: PermissionGrant }>>()),
  'permissions:revoke': lockable(invoke<[key: string], IpcMutationResult>()),
  /** Puts a revoked grant back exactly as it was. */
  'permissions:restore': lockable(invoke<[previous: PermissionGrant], IpcOkWith<{ grant: PermissionGrant }>>()),
  'permissions:migrate': lockable(invoke<[incoming: Record<string, PermissionGrant>], IpcMutationResult>()),
  'permissions:respond': invoke<[payload: PermissionsPromptResponse], void>(),
  /** A card of the conversation that asks the user opened, or settled. */
  'permissions:awaitingUser': send<[conversationKey: string, waiting: boolean, reason?: PauseReason]>(),
  'permissions:prompt': push<PermissionsPromptPayload>(),
} satisfies Record<string, IpcRow>
