import { allBackendServiceNames } from '../../common/lib/backends.ts'
import type { ApiServiceInformation, BackendServiceName } from '../../common/types/services.ts'

/** A backend service that is installed and runs, unless the fields say otherwise. */
export function service(
  serviceName: BackendServiceName,
  fields: Partial<ApiServiceInformation> = {},
): ApiServiceInformation {
  return {
    serviceName,
    status: 'running',
    baseUrl: 'http://127.0.0.1:59000',
    port: 59000,
    isSetUp: true,
    isRequired: false,
    devices: [],
    ...fields,
  } as ApiServiceInformation
}

/** A version of the application that has them all. */
export const everyService = allBackendServiceNames.map((name) => service(name))
