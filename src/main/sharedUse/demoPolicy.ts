/**
 * The machine-wide policy: the sixteen values under the installation's registry key, by their own names. An
 * administrator may have typed any of them by hand, so each is read by itself, and one that can't be right has the
 * default of the Trade-show template. What is written has to pass the elevated writer, which takes few characters.
 */
import {
  SHARED_USE_OPTION_KEYS,
  TRADE_SHOW_OPTIONS,
  normalizeSharedUseOptions,
} from '../../common/lib/sharedUse/options.ts'
import { isHashedDemoPasscode } from '../../common/lib/sharedUse/passcodeForm.ts'
import { tryTo } from '../../common/lib/tryTo.ts'
import { SharedUseOptionsSchema, type SharedUseOptions } from '../../common/types/settings.ts'
import type { DemoModeValues } from '../../common/types/sharedUse.ts'
import type { RegistryValueChange } from '../adapters/install/elevated/elevatedRegistry.ts'
import { DEMO_MODE_KEYS } from './demoModeValues.ts'

type RegistryValue = string | number
type OptionKey = keyof SharedUseOptions

/** null: there is no policy. Nothing of a user's own values is mixed in. */
export function readPolicy(registry: ReadonlyMap<string, RegistryValue>): DemoModeValues | null {
  if (registry.get('isDemoModeEnabled') !== 1) return null
  const passcode = registry.get('demoModePasscode')
  const seconds = registry.get('demoModeResetInSeconds')
  const options = SHARED_USE_OPTION_KEYS.map((key) => [key, readOption(key, registry.get(key))])
  return {
    isDemoModeEnabled: true,
    demoModePasscode: typeof passcode === 'string' && passcode ? passcode : undefined,
    demoModeResetInSeconds: typeof seconds === 'number' && seconds > 0 ? seconds : null,
    ...normalizeSharedUseOptions(SharedUseOptionsSchema.parse(Object.fromEntries(options))),
  }
}

function readOption(key: OptionKey, stored: RegistryValue | undefined): unknown {
  const option = SharedUseOptionsSchema.shape[key].safeParse(decode(key, stored))
  return option.success ? option.data : TRADE_SHOW_OPTIONS[key]
}

function decode(key: OptionKey, stored: RegistryValue | undefined): unknown {
  if (key === 'demoModeTemplate') return stored
  if (key === 'demoModeDisabledPresets') return typeof stored === 'string' ? readList(stored) : undefined
  if (typeof stored !== 'number') return undefined
  return key === 'demoModeSafetyStrength' ? stored / 100 : stored !== 0
}

/** Typed by hand it is the list itself; the application writes it in characters that the elevated writer takes. */
function readList(stored: string): unknown {
  return tryTo(() => JSON.parse(stored.startsWith('[') ? stored : Buffer.from(stored, 'base64').toString('utf8')))
}

/** What an elevated run has to write, in its order. The switch goes first when turned off and comes last when turned on. */
export function policyChanges(values: DemoModeValues | null): RegistryValueChange[] {
  if (!values?.isDemoModeEnabled) return DEMO_MODE_KEYS.map((name) => ({ action: 'delete', name }))
  const { demoModePasscode: passcode, demoModeResetInSeconds: seconds } = values
  return [
    setOrDelete('demoModePasscode', passcode),
    setOrDelete('demoModeResetInSeconds', seconds),
    ...SHARED_USE_OPTION_KEYS.map((key) => setOrDelete(key, encode(key, values))),
    setOrDelete('isDemoModeEnabled', 1),
  ]
}

/** What puts the previous policy back when the run fails half-way. */
export function policyRollback(previous: DemoModeValues | null): RegistryValueChange[] {
  const changes = policyChanges(previous)
  if (!previous?.demoModePasscode || isHashedDemoPasscode(previous.demoModePasscode)) return changes
  // A passcode typed by hand can't be written back, and nobody could leave what the last change would turn on without it.
  return changes.filter(({ name }) => name !== 'demoModePasscode' && name !== 'isDemoModeEnabled')
}

function encode(key: OptionKey, options: SharedUseOptions): RegistryValue | null {
  if (key === 'demoModeTemplate') return options[key]
  if (key === 'demoModeSafetyStrength') return Math.round(options[key] * 100)
  if (key !== 'demoModeDisabledPresets') return Number(options[key])
  const list = options[key]
  return list && Buffer.from(JSON.stringify(list)).toString('base64')
}

function setOrDelete(name: string, data: RegistryValue | null | undefined): RegistryValueChange {
  if (data === null || data === undefined) return { action: 'delete', name }
  return typeof data === 'number'
    ? { action: 'set', name, type: 'REG_DWORD', data }
    : { action: 'set', name, type: 'REG_SZ', data }
}
