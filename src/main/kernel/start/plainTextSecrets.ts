/**
 * On a Linux machine without a key ring nothing can be encrypted. A user who accepted that once gets plain text again
 * at each start, so that what was stored that way stays readable; for everybody else secret storage stays off.
 */
import type { LocalSettings } from '../../../common/types/settings.ts'
import type { Secrets } from '../../../shell/system/secrets.ts'
import type { Log } from '../../observability/log.ts'

export async function applyLinuxPlaintextStorageOptIn(
  secrets: Pick<Secrets, 'isAvailable' | 'usePlainText' | 'backend'>,
  { allowPlaintextSecretStorage }: Pick<LocalSettings, 'allowPlaintextSecretStorage'>,
  log: Pick<Log, 'warn'>,
  platform = process.platform,
): Promise<void> {
  if (platform !== 'linux' || (await secrets.isAvailable())) return
  const { backend } = secrets
  if (allowPlaintextSecretStorage) secrets.usePlainText()
  const consequence = allowPlaintextSecretStorage
    ? 'as the user allowed earlier, secrets are obfuscated, not encrypted.'
    : 'secret storage stays disabled until the user opts in while setting a LAN chat password.'
  log.warn(`No usable OS keyring (backend=${backend}); ${consequence}`, 'host-backend', true)
}
