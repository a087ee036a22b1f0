/** Locks what a Shared Use station keeps from its visitors. Once per page load, before the stores have their data. */
import { lockBrowserTools, refuseMarkedText } from './browserTools.ts'
import { useDemoMode } from './demoMode.ts'

export function startDemoMode(): void {
  const demoMode = useDemoMode()
  if (demoMode.lockSettings) lockBrowserTools()
  if (demoMode.ephemeral) refuseMarkedText()
}
