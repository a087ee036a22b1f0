/** What the page finds ready-made: the bridge script sets the first two, the start-up the rest before any store exists. */
import type { EnvVars } from '../common/types/bridge.ts'
import type { HostApi } from '../common/types/hostApi.ts'
import type { SharedUseOptions } from '../common/types/settings.ts'

declare global {
  var hostApi: HostApi
  var envVars: EnvVars
  /** An ephemeral Shared Use run: what it stores is forgotten at its end. */
  var __ZMBX_DEMO_MODE__: boolean | undefined
  /** null: Shared Use is off. */
  var __ZMBX_SHARED_USE__: SharedUseOptions | null | undefined
}
