/*
 * Follows the Shared Use options from the templates to what a preset looks like under them. The
 * first tests cover the options alone: templates, the list of turned-off presets and tool calling.
 * The later ones build a policy with `policyFor` and pass small presets through
 * `applySharedUsePolicyToPreset`, which returns a preset with locked settings, or null for a
 * hidden one. The last asks `presetHasSafetyNode` directly which workflow counts.
 */
import { expect, test } from 'vitest'
import { LocalSettingsSchema, type SharedUseOptions } from '../../types/settings.ts'
import {
  applySharedUsePolicyToPreset,
  contentPolicyOf,
  presetHasSafetyNode,
  type PolicyPreset,
} from './contentPolicy.ts'
import {
  CLASSROOM_OPTIONS,
  TRADE_SHOW_OPTIONS,
  allowsToolCalling,
  isPresetDisabledByList,
  normalizeSharedUseOptions,
  pickSharedUseOptions,
  resolvedDisabledPresets,
  templateOptions,
} from './options.ts'

/**
 * The template is `custom` because the trade show's own list would hide made-up names such as
 * `Draw` before any other rule is reached. It stands before the options, so a test can still
 * replace it.
 */
const policyFor = (options: Partial<SharedUseOptions>) =>
  contentPolicyOf({ ...LocalSettingsSchema.parse({}), isDemoModeEnabled: true, demoModeTemplate: 'custom', ...options })

test('templates fill in everything, and leaving one keeps what there is', () => {
  // The kiosk value differs from the classroom's, which shows that a template overwrites it while
  // `custom` keeps it.
  const current = { ...CLASSROOM_OPTIONS, demoModeKiosk: true }
  expect([
    templateOptions('tradeShow', current),
    templateOptions('classroom', current),
    templateOptions('custom', current),
  ]).toEqual([TRADE_SHOW_OPTIONS, CLASSROOM_OPTIONS, { ...current, demoModeTemplate: 'custom' }])
  // The classroom has sample prompts off; a disabled prompt box turns them on regardless.
  expect(normalizeSharedUseOptions({ ...current, demoModePromptDisabled: true }).demoModeSamplePrompts).toBe(true)
  // The schema's defaults have to equal the trade show's options, and the language must not come
  // through, as it is no option key.
  expect(pickSharedUseOptions(LocalSettingsSchema.parse({ languageOverride: 'de' }))).toEqual(TRADE_SHOW_OPTIONS)
})

// `Draft Image` is among the presets that the trade show keeps, `Video` isn't. In the last row the
// template is still the trade show, yet `Video` stays on because a list, once given, replaces the
// built-in one.
test.each([
  ['the trade show keeps its own list', {}, ['Video']],
  ['a set-up of one’s own turns nothing off', { demoModeTemplate: 'custom' }, []],
  ['an explicit list decides alone', { demoModeDisabledPresets: ['Draft Image'] }, ['Draft Image']],
] as const)('%s', (_, changes, off) => {
  const options = { ...TRADE_SHOW_OPTIONS, ...changes } as SharedUseOptions
  expect(resolvedDisabledPresets(options, ['Draft Image', 'Video'])).toEqual(off)
  expect(isPresetDisabledByList(options, 'Video')).toBe(off.includes('Video' as never))
})

test('tools need an explicit yes under Shared Use', () => {
  const answers = [undefined, true, false].map((demoModeToolCallingDisabled) =>
    allowsToolCalling({ isDemoModeEnabled: true, demoModeToolCallingDisabled }),
  )
  // A missing value counts as a no: only `false` allows tools while Shared Use is on. With it off,
  // the option isn't looked at.
  expect([allowsToolCalling({ isDemoModeEnabled: false, demoModeToolCallingDisabled: true }), ...answers]).toEqual([
    true,
    false,
    false,
    true,
  ])
})

const safe = { 1: { _meta: { title: 'SafetyCheckerStrength' } } }
const strength = { label: 'Safety', nodeTitle: 'SafetyCheckerStrength', defaultValue: 0.5, modifiable: true }
/**
 * It shares its label with the strength on purpose. The lock tests `safetyCheck` first; matched by
 * label, the switch would get 0.8 in place of `true`.
 */
const toggle = { label: 'Safety', settingName: 'safetyCheck', modifiable: true }

// The override in `Fast` names only a label, so it is recognised through the base setting labelled
// `Safety` and goes from 0 to 0.8, while `Steps` keeps its 4. `Bare` replaces the workflow with
// one that lacks the node and is dropped; the preset itself stays because `Fast` runs the base
// workflow.
test('a locked checker fixes the strength wherever it is set, and hides what has no checker', () => {
  const preset: PolicyPreset = {
    name: 'Draw',
    type: 'comfy',
    comfyUiApiWorkflow: safe,
    settings: [strength, toggle],
    variants: [
      {
        name: 'Fast',
        overrides: {
          settings: [
            { label: 'Safety', defaultValue: 0 },
            { label: 'Steps', defaultValue: 4 },
          ],
        },
      },
      { name: 'Bare', replaceWorkflow: true, overrides: { comfyUiApiWorkflow: { 2: {} } } },
    ],
  }
  const locked = { defaultValue: 0.8, modifiable: false }
  // With previews left on, no `showPreview` setting is appended, which would otherwise turn up in
  // the result.
  expect(
    applySharedUsePolicyToPreset(preset, policyFor({ demoModeSafetyStrength: 0.8, demoModePreviewDisabled: false })),
  ).toEqual({
    ...preset,
    settings: [
      { ...strength, ...locked },
      { ...toggle, defaultValue: true, modifiable: false },
    ],
    variants: [
      {
        name: 'Fast',
        overrides: {
          settings: [
            { label: 'Safety', ...locked },
            { label: 'Steps', defaultValue: 4 },
          ],
        },
      },
    ],
  })
})

// Missing labels are left out of the label set. Otherwise `undefined` would match `undefined`, and
// `Steps` would be locked to 0.8 as well.
test('a setting without a label is locked for itself alone', () => {
  const preset = {
    name: 'Draw',
    type: 'comfy',
    comfyUiApiWorkflow: safe,
    settings: [{ nodeTitle: 'SafetyCheckerStrength' }, { nodeTitle: 'Steps' }],
  }
  const policy = policyFor({ demoModeSafetyStrength: 0.8, demoModePreviewDisabled: false })
  expect(applySharedUsePolicyToPreset(preset, policy)?.settings).toEqual([
    { nodeTitle: 'SafetyCheckerStrength', defaultValue: 0.8, modifiable: false },
    { nodeTitle: 'Steps' },
  ])
})

test('previews that are off stay off, also where a preset says nothing of them', () => {
  // The checker has to be free here, as these presets have no workflow and would be hidden.
  const policy = policyFor({ demoModeSafetyLocked: false })
  const preview = { label: 'Preview', settingName: 'showPreview', defaultValue: true, modifiable: true }
  const settings = (own: object[]) =>
    applySharedUsePolicyToPreset({ name: 'Draw', type: 'comfy', settings: own }, policy)?.settings
  // An existing preview setting is changed in place and keeps its label; only a preset without one
  // gets the standard setting appended.
  expect([settings([preview]), settings([])]).toEqual([
    [{ ...preview, defaultValue: false, modifiable: false }],
    [
      {
        type: 'boolean',
        label: 'Show Preview',
        settingName: 'showPreview',
        displayed: true,
        modifiable: false,
        defaultValue: false,
      },
    ],
  ])
})

// The list is consulted before the type, so a chat can be turned off by name, but the search for
// the checker's node concerns `comfy` presets only.
test.each([
  ['without Shared Use', { name: 'X', type: 'comfy' }, null, true],
  ['a workflow without a checker', { name: 'X', type: 'comfy' }, policyFor({}), false],
  [
    'the same while the checker is free',
    { name: 'X', type: 'comfy' },
    policyFor({ demoModeSafetyLocked: false }),
    true,
  ],
  ['a chat', { name: 'X', type: 'chat' }, policyFor({}), true],
  ['a chat that is turned off', { name: 'X', type: 'chat' }, policyFor({ demoModeDisabledPresets: ['X'] }), false],
])('%s is shown or not', (_, preset, policy, shown) => {
  expect(applySharedUsePolicyToPreset(preset, policy) !== null).toBe(shown)
})

test('a variant counts with the workflow that it really runs', () => {
  const preset = (comfyUiApiWorkflow: object, variant: object) => ({
    name: 'X',
    type: 'comfy',
    comfyUiApiWorkflow,
    variants: [{ name: 'V', ...variant }],
  })
  // Without `replaceWorkflow` the node may sit in the base or in the override. With it, the
  // override's workflow alone counts, so the base's node no longer helps.
  expect([
    presetHasSafetyNode(preset(safe, {})),
    presetHasSafetyNode(preset({}, { overrides: { comfyUiApiWorkflow: safe } })),
    presetHasSafetyNode(preset(safe, { replaceWorkflow: true, overrides: { comfyUiApiWorkflow: { 2: {} } } })),
  ]).toEqual([true, true, false])
})
