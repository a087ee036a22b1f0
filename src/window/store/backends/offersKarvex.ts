import { useBackendServices } from '../backendServices.ts'
import { useProductMode } from '../productMode.ts'

/** Whether this computer can have the makers' model server, in this product mode. Elsewhere nothing names it. */
export function offersKarvex(): boolean {
  return !useProductMode().isVoriduModeSelected && useBackendServices().isOffered('karvex-backend')
}
