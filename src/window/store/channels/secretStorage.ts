import { t, type MessageKey } from '../../lib/texts.ts'
import { useDialogStore } from '../dialog.ts'

/** Without a key ring secrets would lie in the open, which is the user's to decide. `question` is Markdown. */
export async function readySecretStorage(question: MessageKey): Promise<'ready' | 'declined' | 'failed'> {
  if (await hostApi.safeStorage.isEncryptionAvailable()) return 'ready'
  if (!(await useDialogStore().requestConfirmation(t(question)))) return 'declined'
  return (await hostApi.safeStorage.enablePlainTextEncryption()).success ? 'ready' : 'failed'
}
