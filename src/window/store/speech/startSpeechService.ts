import { createAppError } from '../../../common/lib/appErrors.ts'
import { lastWords } from '../../../common/lib/setup/lastWords.ts'
import { t, type MessageKey } from '../../lib/texts.ts'
import { useBackendServices, type BackendServiceName } from '../backendServices.ts'

/** Fails with what the service said at its end, beside what the user can do. */
export async function startSpeechService(name: BackendServiceName, advice: MessageKey, code: string): Promise<void> {
  const backends = useBackendServices()
  if (backends.find(name)?.status === 'running') return
  if ((await backends.startService(name)) === 'running') return
  // The reason comes with the service's record, a moment after the answer.
  await backends.hydrateFromMain()
  const details = backends.find(name)?.errorDetails
  const reason = details && lastWords(details)
  throw createAppError({
    category: 'inference',
    code,
    userMessage: t(advice) + (reason ? ` (${reason})` : ''),
  })
}
