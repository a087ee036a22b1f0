import { useSetupWizard } from './setupWizard.ts'

/** Where something that is missing can be installed. Visitors of a locked station can do nothing about it, so nobody asks them. */
export function openSetup(): void {
  void useSetupWizard().openWizard()
}
