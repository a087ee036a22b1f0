import type { BackendServiceName, BackendStatus } from '../../../common/types/services.ts'
import { onKernelEvent } from './stream.ts'

/** Tells each status that the service publishes, also one that it had before; the returned function ends it. */
export function onServiceStatus(service: BackendServiceName, tell: (status: BackendStatus) => void): () => void {
  return onKernelEvent((event) => {
    if (event.type === 'service' && event.info.serviceName === service) tell(event.info.status)
  })
}
