/*
 * Runs the configuration from `createDemoModeConfig` against a computer held in memory: a settings
 * object, a map for the registry key, and lists of the files, registry changes and on/off notices
 * that come out. `machine()` builds a new one for each use and goes through the start, so a test
 * begins with the effective values in force. It then calls the configuration and compares the
 * answer together with what was stored, since a refusal must also leave no trace. Most faults are
 * switched on after the start through `trouble`.
 */
import { expect, test } from 'vitest'
import { CLASSROOM_OPTIONS, TRADE_SHOW_OPTIONS } from '../../common/lib/sharedUse/options.ts'
import { LocalSettingsSchema, type LocalSettings } from '../../common/types/settings.ts'
import type { DemoConfigUpdate, DemoModeValues } from '../../common/types/sharedUse.ts'
import type { ElevatedRegistryRunner, RegistryValueChange } from '../adapters/install/elevated/elevatedRegistry.ts'
import { createDemoModeConfig } from './demoModeConfig.ts'
import { DEMO_MODE_KEYS, pickDemoModeValues } from './demoModeValues.ts'

type Registry = Record<string, string | number>

/**
 * The hashed form, which a set-up must have: `1234` in its place is refused.
 */
const PASSCODE = 'pbkdf2$600000$c2FsdA==$aGFzaA=='
/**
 * A value outside `DEMO_MODE_KEYS`. It makes the key exist without a policy, and must still be
 * there when a policy is taken away.
 */
const INSTALL: Registry = { modelFolderMode: 'shared' }
/**
 * Names no option, so reading it gives each option its default.
 */
const POLICY: Registry = { ...INSTALL, isDemoModeEnabled: 1, demoModePasscode: PASSCODE, demoModeResetInSeconds: 300 }

/**
 * A computer with an installation key that behaves as the real one: `failsAt` names the value whose write fails, after
 * which the rollback runs. Without a key there is no shared installation.
 */
function machine(own: Partial<LocalSettings> = {}, key?: Registry) {
  // Without a key the map is empty too, but `readRegistry` then answers null, and that is what
  // tells the two cases apart.
  const registry = new Map(Object.entries(key ?? {}))
  // The configuration changes this same object in place, so a test can look at it after each call.
  const settings = LocalSettingsSchema.parse(own)
  const files: LocalSettings[] = []
  const written: RegistryValueChange[] = []
  const changed: boolean[] = []
  // Looked up at each write, so a test can let the start succeed and bring in the fault later.
  const trouble: { disk?: string; failsAt?: string; declined?: boolean } = {}

  // Doesn't record. The rollback goes through here as well, so `written` holds just what the run
  // itself got done.
  const write = (change: RegistryValueChange) => {
    if (change.action === 'delete') registry.delete(change.name)
    else registry.set(change.name, change.data)
  }
  const writeRegistry: ElevatedRegistryRunner = async (changes, rollback) => {
    if (trouble.declined) return { ok: false, cancelled: true, error: 'declined' }
    for (const change of changes) {
      // The changes before this one are already in the registry, and this one is not. The rollback
      // runs whole, even where it writes the failing name.
      if (change.name === trouble.failsAt) {
        rollback.forEach(write)
        return { ok: false, cancelled: false, error: 'exit code 5' }
      }
      written.push(change)
      write(change)
    }
    return { ok: true }
  }
  // Numbers are printed in hexadecimal, as `reg query` does: 300 becomes `0x12c`.
  const line = ([name, data]: [string, string | number]) =>
    typeof data === 'number' ? `    ${name}    REG_DWORD    0x${data.toString(16)}` : `    ${name}    REG_SZ    ${data}`
  const config = createDemoModeConfig({
    settings,
    writeUserSettings(record) {
      if (trouble.disk) throw new Error(trouble.disk)
      // A copy, because the record may be the live settings, and a later change would otherwise
      // alter what was "saved".
      files.push(structuredClone(record))
    },
    onDemoModeChanged: (isEnabled) => void changed.push(isEnabled),
    // Built anew from the map at each call, so a policy just written is found by the next read.
    readRegistry: () => (key ? [...registry].map(line).join('\r\n') : null),
    writeRegistry,
  })
  config.applyEffectiveDemoConfig()
  return { config, settings, files, written, changed, trouble, registry: () => Object.fromEntries(registry) }
}

/**
 * `changes` comes last, so an explicit `demoModePasscode: undefined` removes the passcode, which
 * stands for "none newly given".
 */
const update = (changes: Partial<DemoConfigUpdate> = {}): DemoConfigUpdate => ({
  isDemoModeEnabled: true,
  demoModePasscode: PASSCODE,
  demoModeResetInSeconds: 300,
  ...TRADE_SHOW_OPTIONS,
  ...changes,
})

// Each row has the user's own settings, the registry key, the values that differ from the schema's
// defaults, the source and whether there is a shared installation. In the registry a strength is a
// percentage: 80 is read as 0.8, while 200 would be 2 and falls back to the default. `yes` is no
// number, so the kiosk has its default too. Sample prompts stored as 0 come out true, because
// typing prompts is disabled and visitors would have nothing to choose.
test.each<[string, Partial<LocalSettings>, Registry | undefined, Partial<DemoModeValues>, string, boolean]>([
  ['nobody set anything', {}, undefined, {}, 'user', false],
  [
    'only the installer wrote there',
    { demoModeResetInSeconds: 60 },
    INSTALL,
    { demoModeResetInSeconds: 60 },
    'user',
    true,
  ],
  ['the policy is switched off', {}, { ...POLICY, isDemoModeEnabled: 0 }, {}, 'user', true],
  [
    'the policy decides everything',
    { demoModeResetInSeconds: 60, demoModeKiosk: false },
    POLICY,
    { isDemoModeEnabled: true, demoModePasscode: PASSCODE, demoModeResetInSeconds: 300 },
    'policy',
    true,
  ],
  [
    'nothing of the user gets into a policy',
    { demoModeResetInSeconds: 60, demoModePasscode: 'mine' },
    { isDemoModeEnabled: 1 },
    { isDemoModeEnabled: true },
    'policy',
    true,
  ],
  [
    'every option is read',
    {},
    {
      isDemoModeEnabled: 1,
      demoModeTemplate: 'classroom',
      demoModePromptDisabled: 1,
      demoModeSamplePrompts: 0,
      demoModeKiosk: 0,
      demoModeSafetyStrength: 80,
      demoModeDisabledPresets: Buffer.from('["A","Ö"]').toString('base64'),
    },
    {
      isDemoModeEnabled: true,
      demoModeTemplate: 'classroom',
      demoModePromptDisabled: true,
      demoModeSamplePrompts: true,
      demoModeKiosk: false,
      demoModeSafetyStrength: 0.8,
      demoModeDisabledPresets: ['A', 'Ö'],
    },
    'policy',
    true,
  ],
  [
    'what makes no sense has its default, and costs nothing else',
    {},
    {
      isDemoModeEnabled: 1,
      demoModeTemplate: 'festival',
      demoModeSafetyStrength: 200,
      demoModeDisabledPresets: 'not-json',
      demoModeKiosk: 'yes',
      demoModeGuidance: 0,
    },
    { isDemoModeEnabled: true, demoModeGuidance: false },
    'policy',
    true,
  ],
  [
    'a list can be typed by hand',
    {},
    { isDemoModeEnabled: 1, demoModeDisabledPresets: '["A B"]' },
    { isDemoModeEnabled: true, demoModeDisabledPresets: ['A B'] },
    'policy',
    true,
  ],
])('at the start: %s', (_, own, key, values, source, sharedInstall) => {
  const { config, settings, files } = machine(own, key)
  // For refused values such as `festival` this relies on the schema's defaults being those of
  // `TRADE_SHOW_OPTIONS`. The empty list of files says that a start stores nothing.
  const expected = { ...pickDemoModeValues(LocalSettingsSchema.parse({})), ...values }
  expect([config.currentDemoConfig(), pickDemoModeValues(settings), files]).toEqual([
    { ...expected, source, sharedInstall },
    expected,
    [],
  ])
})

test('under a policy the file keeps what is the user’s own, and a change lasts until the next start', () => {
  const own = { demoModeResetInSeconds: 60, demoModePasscode: 'mine' }
  const { config, settings, files, changed } = machine(own, POLICY)
  settings.languageOverride = 'de'
  // The file takes the new language from the live settings, but the Shared Use values from before
  // the policy. Otherwise the policy's 300 seconds would replace the user's 60 for good.
  expect(config.toUserSettingsFile(settings)).toEqual(LocalSettingsSchema.parse({ ...own, languageOverride: 'de' }))
  expect([config.leaveDemoMode(), settings.isDemoModeEnabled, files, changed]).toEqual([
    { success: true },
    false,
    [],
    [false],
  ])
  // Leaving wrote neither file nor registry, so a fresh read finds the policy switched on again.
  expect(config.readEffectiveDemoConfig()).toMatchObject({ isDemoModeEnabled: true, source: 'policy' })
})

test('without a policy entering and leaving are saved, and a full disk leaves Shared Use as it is', () => {
  const { config, settings, files, changed, trouble } = machine()
  expect([config.enterDemoMode(), files, changed]).toEqual([
    { success: true },
    [{ ...settings, isDemoModeEnabled: true }],
    [true],
  ])
  trouble.disk = 'disk full'
  expect([config.leaveDemoMode(), settings.isDemoModeEnabled, changed]).toEqual([
    { success: false, error: 'disk full' },
    true,
    [true],
  ])
})

test('a set-up is saved in the user’s file, and one without a new passcode keeps the old', async () => {
  const { config, settings, files, changed } = machine({ demoModePasscode: 'typed by hand' })
  const off = update({ isDemoModeEnabled: false, demoModePasscode: undefined, ...CLASSROOM_OPTIONS })
  expect(await config.saveDemoConfig(off)).toEqual({ success: true, enteredDemoMode: false })
  // No notice is given, because Shared Use was off before and still is.
  expect([files, changed]).toEqual([[{ ...settings, ...off, demoModePasscode: 'typed by hand' }], []])

  const on = update({ demoModePromptDisabled: true, demoModeSamplePrompts: false })
  expect(await config.saveDemoConfig(on)).toEqual({ success: true, enteredDemoMode: true })
  // The submitted `demoModeSamplePrompts: false` is corrected to true, as prompts are disabled,
  // and the file gets the corrected value.
  expect([pickDemoModeValues(settings), files[1], changed]).toEqual([
    { ...on, demoModeSamplePrompts: true },
    settings,
    [true],
  ])
})

test.each<[string, Partial<LocalSettings>, unknown, string]>([
  [
    'while Shared Use is on',
    { isDemoModeEnabled: true },
    update(),
    'Leave Shared Use Mode before changing its settings',
  ],
  ['without a passcode', {}, update({ demoModePasscode: undefined }), 'Shared Use Mode needs an Admin Passcode'],
  ['with a passcode in the clear', {}, update({ demoModePasscode: '1234' }), 'demoModePasscode'],
  [
    'with more than a hash in the passcode',
    {},
    update({ demoModePasscode: `${PASSCODE}' & calc` }),
    'demoModePasscode',
  ],
  ['with an impossible strength', {}, update({ demoModeSafetyStrength: 1.5 }), 'demoModeSafetyStrength'],
  ['with half a second', {}, update({ demoModeResetInSeconds: 1.5 }), 'demoModeResetInSeconds'],
])('a set-up is refused %s, and nothing changes', async (_, own, submitted, error) => {
  const { config, settings, files } = machine(own)
  // Settings change in place, so without a copy the comparison below would hold the object against
  // itself.
  const before = structuredClone(settings)
  expect(await config.saveDemoConfig(submitted)).toEqual({ success: false, error: expect.stringContaining(error) })
  expect([settings, files]).toEqual([before, []])
})

test('on a shared installation a set-up becomes the policy, with its switch last', async () => {
  const { config, settings, files, written, changed } = machine({ demoModePasscode: 'mine' }, INSTALL)
  expect(await config.saveDemoConfig(update())).toEqual({ success: true, enteredDemoMode: true })
  const number = (name: string, data: number) => ({ action: 'set', name, type: 'REG_DWORD', data })
  // The order is compared as well. With the switch last, a run that stops early has not turned on
  // a policy that lacks its passcode. No list of presets means a deletion, not an empty value.
  expect(written).toEqual([
    { action: 'set', name: 'demoModePasscode', type: 'REG_SZ', data: PASSCODE },
    number('demoModeResetInSeconds', 300),
    { action: 'set', name: 'demoModeTemplate', type: 'REG_SZ', data: 'tradeShow' },
    number('demoModePromptDisabled', 0),
    number('demoModeKiosk', 1),
    number('demoModeLockSettings', 1),
    number('demoModeAllowAttachments', 0),
    number('demoModeSafetyLocked', 1),
    number('demoModeSafetyStrength', 93),
    number('demoModePreviewDisabled', 1),
    number('demoModeToolCallingDisabled', 1),
    { action: 'delete', name: 'demoModeDisabledPresets' },
    number('demoModeGuidance', 1),
    number('demoModeSamplePrompts', 1),
    number('demoModeEphemeral', 1),
    number('isDemoModeEnabled', 1),
  ])
  expect([
    config.currentDemoConfig().source,
    config.toUserSettingsFile(settings).demoModePasscode,
    files,
    changed,
  ]).toEqual(['policy', 'mine', [], [true]])
})

test('an administrator who left to edit the policy stays outside; turning it off leaves what the installer wrote', async () => {
  const { config, settings, registry } = machine({ demoModeResetInSeconds: 60 }, POLICY)
  // Needed first, as a set-up is refused while Shared Use is on.
  config.leaveDemoMode()
  const edited = update({
    demoModePasscode: undefined,
    demoModeResetInSeconds: null,
    ...CLASSROOM_OPTIONS,
    demoModeDisabledPresets: ['Draft Image', 'Ünlü'],
  })
  // The policy was already on, so editing it doesn't pull the administrator back in.
  expect([await config.saveDemoConfig(edited), settings.isDemoModeEnabled]).toEqual([
    { success: true, enteredDemoMode: false },
    false,
  ])
  expect(config.readEffectiveDemoConfig()).toEqual({
    ...edited,
    demoModePasscode: PASSCODE,
    source: 'policy',
    sharedInstall: true,
  })

  expect(await config.saveDemoConfig(update({ isDemoModeEnabled: false }))).toEqual({
    success: true,
    enteredDemoMode: false,
  })
  // Once the policy is gone, the user's own 60 seconds apply again.
  expect([registry(), settings.demoModeResetInSeconds]).toEqual([INSTALL, 60])
})

test('turning the policy off hands over to the user’s own Shared Use', async () => {
  const { config } = machine({ isDemoModeEnabled: true }, POLICY)
  // Affects the policy's session only; the user's own switch stays on underneath and takes over
  // below.
  config.leaveDemoMode()
  expect(await config.saveDemoConfig(update({ isDemoModeEnabled: false }))).toEqual({
    success: true,
    enteredDemoMode: true,
  })
})

test('a policy passcode typed by hand has to be replaced, and the user’s own is no passcode for a policy', async () => {
  const typed = machine({}, { ...POLICY, demoModePasscode: '1234' })
  typed.config.leaveDemoMode()
  const bare = machine({ demoModePasscode: PASSCODE }, INSTALL)
  const keep = update({ demoModePasscode: undefined })
  expect([await typed.config.saveDemoConfig(keep), await bare.config.saveDemoConfig(keep)]).toEqual([
    { success: false, error: 'The Demo Policy passcode is not stored as a hash; set a new Admin Passcode' },
    { success: false, error: 'Shared Use Mode needs an Admin Passcode' },
  ])
})

// The last column is the registry after the rollback. In the second row the 9 seconds were written
// before the kiosk value failed, and 300 comes back; the options are now spelled out, since the
// rollback writes the policy as it was read. In the third the switch and passcode were deleted
// first and both stay away.
test.each<[string, Registry, Partial<DemoConfigUpdate>, string, Registry]>([
  ['a new policy goes', INSTALL, {}, 'isDemoModeEnabled', INSTALL],
  [
    'the old policy comes back',
    POLICY,
    { demoModeResetInSeconds: 9 },
    'demoModeKiosk',
    { ...POLICY, ...flagsOf(TRADE_SHOW_OPTIONS) },
  ],
  [
    'nobody is locked out by a passcode that can’t be written back',
    { ...POLICY, demoModePasscode: '1234' },
    { isDemoModeEnabled: false },
    'demoModeKiosk',
    { ...INSTALL, demoModeResetInSeconds: 300, ...flagsOf(TRADE_SHOW_OPTIONS) },
  ],
])('when a write fails half-way, %s', async (_, key, changes, failsAt, left) => {
  const { config, settings, trouble, registry, changed } = machine({}, key)
  config.leaveDemoMode()
  // Drops the notice of leaving, so that one from the failed save would show.
  changed.length = 0
  trouble.failsAt = failsAt
  const before = structuredClone(settings)
  expect(await config.saveDemoConfig(update(changes))).toEqual({ success: false, error: 'exit code 5' })
  expect([registry(), settings, changed]).toEqual([left, before, []])
})

test('a declined approval changes nothing', async () => {
  const { config, trouble, registry } = machine({}, INSTALL)
  // The answer has its own text for this case, not the runner's `declined`.
  trouble.declined = true
  expect([await config.saveDemoConfig(update()), registry(), config.currentDemoConfig().source]).toEqual([
    { success: false, error: 'Administrator approval was cancelled; the Demo Policy is unchanged' },
    INSTALL,
    'user',
  ])
})

/** The options as the registry has them. */
function flagsOf(options: typeof TRADE_SHOW_OPTIONS): Registry {
  // Takes the booleans alone. The list of presets is null here, which the registry shows by having
  // no such value.
  const numbers = DEMO_MODE_KEYS.flatMap((key) => {
    const value = (options as Record<string, unknown>)[key]
    return typeof value === 'boolean' ? [[key, Number(value)]] : []
  })
  return { ...Object.fromEntries(numbers), demoModeTemplate: options.demoModeTemplate, demoModeSafetyStrength: 93 }
}
