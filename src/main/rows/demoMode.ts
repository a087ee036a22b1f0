/** Shared Use: entering, leaving, and the administrator's set-up. */
import type { demoModeRows } from '../../common/types/rows/demoMode.ts'
import type { SharedUsePresetEntry } from '../../common/types/sharedUse.ts'
import { answered } from '../kernel/wire/answers.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { DemoModeSwitch } from '../sharedUse/demoModeSwitch.ts'

interface DemoModeDeps {
  demoMode: Pick<DemoModeSwitch, 'enterDemoMode' | 'leaveDemoMode' | 'saveDemoConfig'>
  /** Ends the application and starts it again. */
  relaunchApp(): void
  /** All of them, whatever Shared Use hides. */
  listPresets(): Promise<SharedUsePresetEntry[]>
}

export function buildDemoModeRegistry(deps: DemoModeDeps): InvokeHandlers<typeof demoModeRows> {
  const { demoMode } = deps
  return {
    'demoMode:enter': () => answered(() => demoMode.enterDemoMode()),
    'demoMode:leave': (_context, passcode) => answered(() => demoMode.leaveDemoMode(passcode)),
    'demoMode:save': (_context, update) => answered(() => demoMode.saveDemoConfig(update)),
    'demoMode:listPresets': () => deps.listPresets(),
    'demoMode:restart': () => deps.relaunchApp(),
  }
}
