/** Shared Use: entering, leaving, and the administrator's set-up. */
import type { SharedUsePresetEntry } from '../../common/types/sharedUse.ts'
import { answered } from '../kernel/wire/answers.ts'
import type { DomainInvokeName, InvokeHandlerMap } from '../kernel/wire/ipc.ts'
import type { DemoModeSwitch } from '../sharedUse/demoModeSwitch.ts'

export interface DemoModeDeps {
  demoMode: Pick<DemoModeSwitch, 'enterDemoMode' | 'leaveDemoMode' | 'saveDemoConfig'>
  /** Ends the application and starts it again. */
  relaunchApp(): void
  /** All of them, whatever Shared Use hides. */
  listPresets(): Promise<SharedUsePresetEntry[]>
}

export function buildDemoModeRegistry(deps: DemoModeDeps): InvokeHandlerMap<DomainInvokeName<'demoMode'>> {
  const { demoMode } = deps
  return {
    'demoMode:enter': () => answered(() => demoMode.enterDemoMode()),
    'demoMode:leave': (_context, passcode) => answered(() => demoMode.leaveDemoMode(passcode)),
    'demoMode:save': (_context, update) => answered(() => demoMode.saveDemoConfig(update)),
    'demoMode:listPresets': () => deps.listPresets(),
    'demoMode:restart': () => deps.relaunchApp(),
  }
}
