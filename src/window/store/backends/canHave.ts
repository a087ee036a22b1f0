import { isBackendAvailableInProductMode } from '../../../common/lib/setup/wizardInstallDefaults.ts'
import type { BackendServiceName } from '../../../common/types/services.ts'
import { useBackendServices } from '../backendServices.ts'
import { useProductMode } from '../productMode.ts'

/** Whether this computer can have a backend, in this product mode. Where it can't, no list offers what needs it. */
export function canHave(name: BackendServiceName): boolean {
  return isBackendAvailableInProductMode(useProductMode().productMode, name) && useBackendServices().isOffered(name)
}
