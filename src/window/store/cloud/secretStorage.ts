import { useDialogStore } from '../dialog.ts'

/**
 * Before a secret is stored. On a computer without a keyring it can only be obfuscated; the question (Markdown) says so, and
 * the user decides, once for all secrets.
 */
export async function ensureSecretStorageReady(question: string): Promise<'ok' | 'cancelled' | 'failed'> {
  if (await hostApi.safeStorage.isEncryptionAvailable()) return 'ok'
  if (!(await useDialogStore().requestConfirmation(question))) return 'cancelled'
  const answer = await hostApi.safeStorage.enablePlainTextEncryption()
  return answer.success ? 'ok' : 'failed'
}
