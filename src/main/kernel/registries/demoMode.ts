/** Shared Use: entering, leaving, and the administrator's set-up. */
import type { SharedUsePresetEntry } from '../../../common/types/sharedUse.ts'
import type { DomainInvokeName, InvokeHandlerMap } from '../ipc.ts'
import type { DemoModeSwitch } from '../sharedUse/demoModeSwitch.ts'
import { answered } from './answers.ts'

export interface DemoModeDeps {
  demoModeConfig: Pick<DemoModeSwitch, 'enterDemoMode' | 'leaveDemoMode' | 'saveDemoConfig'>
  /** Ends the application and starts it again. */
  relaunchApp(): void
  /** All of them, whatever Shared Use hides. */
  listPresets(): Promise<SharedUsePresetEntry[]>
}

export function buildDemoModeRegistry(deps: DemoModeDeps): InvokeHandlerMap<DomainInvokeName<'demoMode'>> {
  const { demoModeConfig } = deps
  return {
    'demoMode:enter': () => answered(() => demoModeConfig.enterDemoMode()),
    'demoMode:leave': (_context, passcode) => answered(() => demoModeConfig.leaveDemoMode(passcode)),
    'demoMode:save': (_context, update) => answered(() => demoModeConfig.saveDemoConfig(update)),
    'demoMode:listPresets': () => deps.listPresets(),
    'demoMode:restart': () => deps.relaunchApp(),
  }
}
