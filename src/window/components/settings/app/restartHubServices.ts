/** Starts the backends that talk to the model hub again, so that they use its new address. */
import { HUB_SERVICES } from '../../../../common/lib/backends.ts'
import type { MessageKey } from '../../../lib/texts.ts'
import { useBackendServices } from '../../../store/backendServices.ts'

/** Answers what went wrong. What isn't installed needs no restart. */
export async function restartHubServices(): Promise<MessageKey | undefined> {
  const backends = useBackendServices()
  const installed = backends.info.filter(({ serviceName, isSetUp }) => isSetUp && HUB_SERVICES.includes(serviceName))
  // The answers count: the list may lag behind.
  const stopped = await Promise.all(
    installed.map(({ serviceName, status }) =>
      ['running', 'starting'].includes(status) ? backends.stopService(serviceName) : 'stopped',
    ),
  )
  if (stopped.some((status) => status !== 'stopped')) return 'SETTINGS_MODEL_HUGGINGFACE_STOP_FAILED'
  const started = await Promise.all(installed.map(({ serviceName }) => backends.startService(serviceName)))
  return started.some((status) => status !== 'running') ? 'SETTINGS_MODEL_HUGGINGFACE_START_FAILED' : undefined
}
