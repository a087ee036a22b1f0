/**
 * Shared Use as the user changes it in the wizard. Nothing of it counts before the wizard is left: then it is saved, and
 * entering Shared Use restarts the application. Part of the set-up store.
 */
import { computed, ref, type Ref } from 'vue'
import { normalizeSharedUseOptions } from '../../../common/lib/sharedUse/options.ts'
import { useDemoMode, type DemoModeSetup } from '../sharedUse/demoMode.ts'
import type { WizardPage } from './setupWizard.ts'

interface DemoModeDraft extends DemoModeSetup {
  /** A new Admin Passcode in its stored form; absent keeps the one that there is. */
  passcodeHash?: string
}

export function setUpSharedUseDraft(wizardPage: Ref<WizardPage>) {
  /** null: as saved. */
  const demoModeDraft = ref<DemoModeDraft | null>(null)
  /** Its page was opened by switching Shared Use on. */
  const demoModeSetupEnabling = ref(false)
  const demoModeView = computed<DemoModeDraft>(() => demoModeDraft.value ?? useDemoMode().savedSetup)
  const demoModeHasPasscode = computed(
    () => Boolean(demoModeDraft.value?.passcodeHash) || useDemoMode().savedPasscodeKeepable,
  )

  function openDemoModeSetup(enabling = false): void {
    demoModeSetupEnabling.value = enabling
    wizardPage.value = 'demoModeSetup'
  }

  /** Without a passcode nobody could leave Shared Use again, so one is asked for first. */
  function toggleDemoMode(enabled: boolean): void {
    if (enabled && !demoModeHasPasscode.value) openDemoModeSetup(true)
    else demoModeDraft.value = { ...demoModeView.value, enabled }
  }

  function leavePage(): void {
    demoModeSetupEnabling.value = false
    wizardPage.value = 'main'
  }

  function applyDemoModeSetup({ passcodeHash, resetInSeconds, options }: Omit<DemoModeDraft, 'enabled'>): void {
    demoModeDraft.value = {
      enabled: demoModeView.value.enabled || demoModeSetupEnabling.value,
      passcodeHash: passcodeHash ?? demoModeView.value.passcodeHash,
      resetInSeconds,
      options: normalizeSharedUseOptions(options),
    }
    leavePage()
  }

  /** Answers whether the wizard may close: not when the save failed, nor when the application restarts. */
  async function saveDemoModeDraft(): Promise<boolean> {
    const [draft, sharedUse] = [demoModeDraft.value, useDemoMode()]
    if (!draft) return true
    const saved = await sharedUse.saveConfig({
      isDemoModeEnabled: draft.enabled,
      demoModeResetInSeconds: draft.resetInSeconds,
      ...draft.options,
      ...(draft.passcodeHash && { demoModePasscode: draft.passcodeHash }),
    })
    if (!saved) return false
    demoModeDraft.value = null
    if (saved.enteredDemoMode) await sharedUse.restartIntoDemoMode()
    return !saved.enteredDemoMode
  }

  return {
    demoModeDraft,
    demoModeSetupEnabling,
    demoModeView,
    demoModeHasPasscode,
    demoModeChanged: computed(() => demoModeDraft.value !== null),
    toggleDemoMode,
    openDemoModeSetup,
    applyDemoModeSetup,
    cancelDemoModeSetup: leavePage,
    saveDemoModeDraft,
  }
}
