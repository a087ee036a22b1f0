/** Whether secrets can be kept encrypted, and the user's consent to keep them without encryption where they can't. */
import type { IpcMutationResult } from '../../common/types/rows.ts'
import type { safeStorageRows } from '../../common/types/rows/safeStorage.ts'
import type { LocalSettings } from '../../common/types/settings.ts'
import type { Secrets } from '../../shell/system/secrets.ts'
import { ipcFail, type InvokeHandlers } from '../kernel/wire/ipc.ts'

export interface SafeStorageDeps {
  /** The machine's settings as they are now, changed in place. */
  settings: Pick<LocalSettings, 'allowPlaintextSecretStorage'>
  updateSettings(changes: Pick<LocalSettings, 'allowPlaintextSecretStorage'>): IpcMutationResult
  secrets: Pick<Secrets, 'isAvailable' | 'usePlainText' | 'backend'>
  warn(message: string): void
}

export function buildSafeStorageRegistry({
  settings,
  updateSettings,
  secrets,
  warn,
}: SafeStorageDeps): InvokeHandlers<typeof safeStorageRows> {
  return {
    'safeStorage:isEncryptionAvailable': () => secrets.isAvailable(),
    async 'safeStorage:enablePlainTextEncryption'() {
      try {
        if (!(await secrets.isAvailable())) secrets.usePlainText()
        if (!(await secrets.isAvailable())) {
          return { success: false, error: 'Plaintext secret storage is not available on this system.' }
        }
        // The next start applies it again.
        const saved: IpcMutationResult = settings.allowPlaintextSecretStorage
          ? { success: true }
          : updateSettings({ allowPlaintextSecretStorage: true })
        if (saved.success) {
          warn(
            `The user allowed plain-text secret storage (${secrets.backend}): stored secrets are obfuscated, not encrypted`,
          )
        }
        return saved
      } catch (error) {
        return ipcFail(error)
      }
    },
  }
}
