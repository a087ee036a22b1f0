/** How keys and passwords are encrypted on this machine. */
import { invoke, lockable, type IpcMutationResult, type IpcRow } from '../rows.ts'

export const safeStorageRows = {
  'safeStorage:isEncryptionAvailable': invoke<[], boolean>(),
  'safeStorage:enablePlainTextEncryption': lockable(invoke<[], IpcMutationResult>()),
} satisfies Record<string, IpcRow>
