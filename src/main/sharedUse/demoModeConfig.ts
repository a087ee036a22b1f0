/**
 * Which Shared Use values are in force, and the only ways to change them. They are the user's own, unless an
 * administrator has set a policy for the whole machine. They stand in the live machine settings, where everybody reads
 * them; under a policy the user's own wait here, so that no save ever puts the policy into a user's file.
 */
import { z } from 'zod'
import { extractMessage } from '../../common/lib/appErrors.ts'
import { normalizeSharedUseOptions, pickSharedUseOptions } from '../../common/lib/sharedUse/options.ts'
import { isHashedDemoPasscode } from '../../common/lib/sharedUse/passcodeForm.ts'
import type { IpcMutationResult } from '../../common/types/rows.ts'
import type { LocalSettings } from '../../common/types/settings.ts'
import {
  DemoConfigUpdateSchema,
  type DemoConfigSaveResult,
  type DemoModeValues,
  type EffectiveDemoConfig,
} from '../../common/types/sharedUse.ts'
import {
  runElevatedRegistryChanges,
  type ElevatedRegistryRunner,
} from '../adapters/install/elevated/elevatedRegistry.ts'
import {
  INSTALL_CONFIG_KEY,
  parseRegistryValues,
  readInstallRegistryStdout,
} from '../kernel/resources/installConfig.ts'
import { pickDemoModeValues } from './demoModeValues.ts'
import { policyChanges, policyRollback, readPolicy } from './demoPolicy.ts'

interface DemoModeConfigDeps {
  /** The live record, changed in place. */
  settings: LocalSettings
  /** Throws when it can't write. */
  writeUserSettings(settings: LocalSettings): void
  /** Shared Use was entered or left. */
  onDemoModeChanged(isEnabled: boolean): void
  /** The whole installation key as text; null when there is none. */
  readRegistry?(): string | null
  writeRegistry?: ElevatedRegistryRunner
}

export type DemoModeConfig = ReturnType<typeof createDemoModeConfig>

const failed = (error: string) => ({ success: false as const, error })

export function createDemoModeConfig({
  settings,
  writeUserSettings,
  onDemoModeChanged,
  readRegistry = () => (process.platform === 'win32' ? readInstallRegistryStdout() : null),
  writeRegistry = (changes, rollback) => runElevatedRegistryChanges(INSTALL_CONFIG_KEY, changes, rollback),
}: DemoModeConfigDeps) {
  /** The user's own values while a policy rules. */
  let setAside: DemoModeValues | undefined
  let source: EffectiveDemoConfig['source'] = 'user'
  let sharedInstall = false

  const ownValues = () => setAside ?? pickDemoModeValues(settings)

  /** Asks the registry, and changes nothing. */
  function readEffectiveDemoConfig(): EffectiveDemoConfig {
    const registry = readRegistry()
    const policy = registry ? readPolicy(parseRegistryValues(registry)) : null
    return { ...(policy ?? ownValues()), source: policy ? 'policy' : 'user', sharedInstall: Boolean(registry) }
  }

  /** Puts the values into the live record. Writes no file. */
  function applyEffectiveDemoConfig(): EffectiveDemoConfig {
    const own = ownValues()
    const effective = readEffectiveDemoConfig()
    setAside = effective.source === 'policy' ? own : undefined
    source = effective.source
    sharedInstall = effective.sharedInstall
    Object.assign(settings, pickDemoModeValues(effective))
    return effective
  }

  /** What a save of these settings may write into the user's file. */
  function toUserSettingsFile(live: LocalSettings): LocalSettings {
    return setAside ? { ...live, ...setAside } : live
  }

  /** Under a policy the change holds until the next start. */
  function setEnabled(isEnabled: boolean): IpcMutationResult {
    const before = settings.isDemoModeEnabled
    settings.isDemoModeEnabled = isEnabled
    try {
      if (source === 'user') writeUserSettings(settings)
    } catch (error) {
      settings.isDemoModeEnabled = before
      return failed(extractMessage(error))
    }
    onDemoModeChanged(isEnabled)
    return { success: true }
  }

  async function saveDemoConfig(submitted: unknown): Promise<DemoConfigSaveResult> {
    if (settings.isDemoModeEnabled) return failed('Leave Shared Use Mode before changing its settings')
    const update = DemoConfigUpdateSchema.safeParse(submitted)
    if (!update.success) return failed(z.prettifyError(update.error))

    const policy = sharedInstall ? readPolicy(parseRegistryValues(readRegistry() ?? '')) : null
    const kept = sharedInstall ? policy?.demoModePasscode : ownValues().demoModePasscode
    const values: DemoModeValues = {
      isDemoModeEnabled: update.data.isDemoModeEnabled,
      demoModePasscode: update.data.demoModePasscode ?? kept,
      demoModeResetInSeconds: update.data.demoModeResetInSeconds,
      ...normalizeSharedUseOptions(pickSharedUseOptions(update.data)),
    }
    if (values.isDemoModeEnabled && !values.demoModePasscode) return failed('Shared Use Mode needs an Admin Passcode')

    const problem = sharedInstall ? await savePolicy(values, policy) : saveForUser(values)
    if (problem !== null) return failed(problem)

    const hadPolicy = source === 'policy'
    applyEffectiveDemoConfig()
    // An administrator who left Shared Use to edit the policy stays outside until the next start.
    if (hadPolicy && source === 'policy') settings.isDemoModeEnabled = false
    const enteredDemoMode = settings.isDemoModeEnabled
    if (enteredDemoMode) onDemoModeChanged(true)
    return { success: true, enteredDemoMode }
  }

  /** Answers what went wrong. */
  async function savePolicy(values: DemoModeValues, previous: DemoModeValues | null): Promise<string | null> {
    if (values.isDemoModeEnabled && !isHashedDemoPasscode(values.demoModePasscode ?? '')) {
      return 'The Demo Policy passcode is not stored as a hash; set a new Admin Passcode'
    }
    const written = await writeRegistry(policyChanges(values), policyRollback(previous))
    if (written.ok) return null
    return written.cancelled ? 'Administrator approval was cancelled; the Demo Policy is unchanged' : written.error
  }

  function saveForUser(values: DemoModeValues): string | null {
    try {
      writeUserSettings({ ...toUserSettingsFile(settings), ...values })
    } catch (error) {
      return extractMessage(error)
    }
    Object.assign(settings, values)
    return null
  }

  return {
    readEffectiveDemoConfig,
    applyEffectiveDemoConfig,
    toUserSettingsFile,
    saveDemoConfig,
    currentDemoConfig: (): EffectiveDemoConfig => ({ ...pickDemoModeValues(settings), source, sharedInstall }),
    enterDemoMode: () => setEnabled(true),
    leaveDemoMode: () => setEnabled(false),
  }
}
