/**
 * Who may do what without asking. Nothing is downloaded, and no preset runs that may not fit into memory, unless the user
 * agreed: now, or earlier with a grant. While they decide, the turn that the question holds up is paused.
 */
import { REMOTE_DOWNLOAD_GRANT, vramWarningGrantKey } from '../../common/lib/grantKeys.ts'
import { isRecord } from '../../common/lib/isRecord.ts'
import type { PermissionGrant, PermissionGrantOrigin, VramWarningRequest } from '../../common/types/permissions.ts'
import type { UserWaits } from '../kernel/orchestrator/userWaits.ts'
import { PROMPT_DROPPED } from '../kernel/window/questions.ts'
import { downloadPauseReason } from './downloadPauseReason.ts'
import type { PermissionPrompts } from './prompts.ts'

interface DownloadRequestOptions {
  /** The turn that waits; null: none, and absent: the one whose request the window is handling. */
  conversationKey?: string | null
  /** Fires when nobody needs the models any more. */
  signal?: AbortSignal
  onProgress?(): void
}

export interface PermissionsDeps {
  userWaits: Pick<UserWaits, 'awaitUser' | 'pauseForUser' | 'userWaitOwner'>
  requestPermissionsPrompt: PermissionPrompts
  grants: {
    hasPermissionGrant(key: string): Promise<boolean>
    listPermissionGrants(): Promise<PermissionGrant[]>
    grantPermission(key: string, origin: PermissionGrantOrigin): Promise<PermissionGrant>
    revokePermissionGrant(key: string): Promise<void>
    restorePermissionGrant(grant: PermissionGrant): Promise<PermissionGrant>
    migratePermissionGrants(grants: Record<string, PermissionGrant>): Promise<number>
  }
  warn(message: string): void
}

export type Permissions = ReturnType<typeof createPermissions>

export function createPermissions({ userWaits, requestPermissionsPrompt, grants, warn }: PermissionsDeps) {
  /** Settles when the models are downloaded. A refusal by the user fails with `cancelled` true. */
  async function requestDownloadConsent(models: unknown[], options: DownloadRequestOptions = {}): Promise<void> {
    const { signal, onProgress } = options
    const conversationKey =
      options.conversationKey === undefined ? userWaits.userWaitOwner() : (options.conversationKey ?? undefined)
    const isRemote = await requestPermissionsPrompt({ kind: 'is-remote' }, { conversationKey, signal }).catch(
      () => false,
    )
    const skipConfirmation = isRemote === true && (await grants.hasPermissionGrant(REMOTE_DOWNLOAD_GRANT))
    if (signal?.aborted) throw new Error(PROMPT_DROPPED)
    const answered = userWaits.pauseForUser(skipConfirmation ? undefined : conversationKey, downloadPauseReason(models))
    try {
      await requestPermissionsPrompt(
        { kind: 'download', models, skipConfirmation },
        {
          conversationKey,
          signal,
          onProgress,
          onAnswered: answered,
        },
      )
    } finally {
      answered()
    }
  }

  /** Whether the user accepts that the preset may need more memory than there is. */
  async function requestVramWarningConsent(
    { presetName, message }: VramWarningRequest,
    signal?: AbortSignal,
  ): Promise<boolean> {
    const key = vramWarningGrantKey(presetName)
    // A preset's name may hold what a key may not. Then nothing is remembered, and each run asks.
    if (await grants.hasPermissionGrant(key).catch(() => false)) return true
    const conversationKey = userWaits.userWaitOwner()
    const answer = await userWaits.awaitUser(
      conversationKey,
      () => requestPermissionsPrompt({ kind: 'vram-warning', presetName, message }, { conversationKey, signal }),
      { kind: 'vram-warning', summary: presetName },
    )
    if (!isRecord(answer) || answer.confirmed !== true) return false
    if (answer.remember === true) {
      await grants
        .grantPermission(key, 'remember')
        .catch((error) => warn(`Could not remember the memory warning of ${presetName}: ${error}`))
    }
    return true
  }

  return {
    requestDownloadConsent,
    requestVramWarningConsent,
    listGrants: grants.listPermissionGrants,
    grant: grants.grantPermission,
    revoke: grants.revokePermissionGrant,
    restore: grants.restorePermissionGrant,
    migrateGrants: grants.migratePermissionGrants,
  }
}
