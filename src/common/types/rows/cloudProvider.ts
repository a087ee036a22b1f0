/** Keys and model lists of cloud providers. */
import {
  invoke,
  lockable,
  type CloudModelListResult,
  type IpcMutationResult,
  type IpcOk,
  type IpcRow,
} from '../rows.ts'

export const cloudProviderRows = {
  /** An empty key deletes the stored one. With an address, the key is for that server alone. */
  'cloudProvider:saveKey': lockable(invoke<[providerId: string, key: string, baseUrl?: string], IpcMutationResult>()),
  'cloudProvider:getKey': invoke<[providerId: string, baseUrl?: string], string | null>(),
  'cloudProvider:deleteKey': lockable(invoke<[providerId: string], IpcOk>()),
  'cloudProvider:listModels': invoke<[providerId: string, baseUrl: string, authStyle: string], CloudModelListResult>(),
} satisfies Record<string, IpcRow>
