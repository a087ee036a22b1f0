/*
 * Checks how raw preset data is read and how variants change it. Plain objects go through
 * `validatePreset` by way of `read`, or through the schema by way of `drawing` where a test needs
 * a valid workflow preset to start from. Variants are then applied to that base, and the results
 * are compared with the base itself, since a variant that can't be used must hand back the very
 * same object.
 */
import { expect, test, vi } from 'vitest'
import { PresetSchema, type ChatPreset, type ComfyUiPreset, type Preset } from '../../types/preset.ts'
import { applyVariant } from './applyVariant.ts'
import { getFirstVariantName } from './firstVariant.ts'
import { presetRequiresUserPrompt, validatePreset } from './validatePreset.ts'

const workflow = {
  1: { class_type: 'Loader', inputs: { ckpt_name: 'a' }, _meta: { title: 'Loader' }, extra: true },
  2: { class_type: 'Sampler', inputs: { steps: 20, model: ['1', 0], text: 'hello' } },
}
const comfy = { type: 'comfy', name: 'Draw', backend: 'comfyui', comfyUiApiWorkflow: workflow }
const chat = { type: 'chat', name: 'Talk', backends: ['llamaCPP'] }
const setting = { type: 'number', label: 'Steps', displayed: true, modifiable: true }

/**
 * 20,000 objects inside one another, forty times the 500 levels that `DEEPEST` in nesting.ts
 * allows.
 */
const bottomless: unknown = JSON.parse('{"a":'.repeat(20_000) + '1' + '}'.repeat(20_000))

/**
 * Shared by the whole file, so its calls pile up from test to test. Whoever looks at them has to
 * clear them first.
 */
const quiet = { error: vi.fn(), warn: vi.fn() }

function read(input: object): Preset | undefined {
  return validatePreset(input, quiet)
}

/**
 * Parsing fills in the defaults, so a result can be compared with this base directly. The check of
 * the type narrows the union for the compiler and stops a test whose changes made another kind of
 * preset.
 */
function drawing(changes: object): ComfyUiPreset {
  const preset = PresetSchema.parse({ ...comfy, ...changes })
  if (preset.type !== 'comfy') throw new Error('not a workflow')
  return preset
}

test('defaults are filled in, unknown fields go, and workflow nodes stay as written', () => {
  expect(read({ ...comfy, fromTomorrow: 1, resolutionConfig: { megapixels: [], aspectRatios: [] } })).toEqual({
    ...comfy,
    displayPriority: 0,
    tags: [],
    settings: [],
    resolutionConfig: { megapixels: [], aspectRatios: [], useLookupTable: true },
  })
  expect(read({ ...chat, backend: 'comfyui' })).toEqual({ ...chat, displayPriority: 0, tags: [], settings: [] })
})

test.each([
  ['a workflow for another backend', { ...comfy, backend: 'llamaCPP' }],
  ['a workflow without a backend', { ...comfy, backend: undefined }],
  ['a chat without backends', { ...chat, backends: [] }],
  ['a model for a backend that isn’t one', { ...chat, preferredModels: { comfyui: 'x' } }],
  ['another type', { ...comfy, type: 'video' }],
  ['a link where text belongs', { ...comfy, comfyUiApiWorkflow: { 1: { inputs: { text: ['2', 0] } } } }],
  ['a workflow without a bottom', { ...comfy, comfyUiApiWorkflow: { 1: { inputs: bottomless } } }],
  ['a variant without a bottom', { ...comfy, variants: [{ name: 'Fast', overrides: bottomless }] }],
  ['no object', null],
])('%s is no preset', (_, input) => {
  expect(validatePreset(input, quiet)).toBeUndefined()
})

test('the report names the preset and every place', () => {
  quiet.error.mockClear()
  read({ ...chat, backends: [], tags: [1] })
  expect(quiet.error.mock.calls).toEqual([
    [expect.stringMatching(/^Preset validation failed for "Talk": (tags\.0|backends): .+, (tags\.0|backends): /)],
  ])
})

const bound = { ...setting, nodeTitle: 'Sampler', nodeInput: 'steps' }

// A setting that can't be bound to a node loses `nodeTitle` and `nodeInput` but isn't refused.
// That happens when it has a `settingName` too, or when it is a model without a `modelType`.
test.each([
  ['a node input', { ...bound, min: 1 }, { ...bound, min: 1 }],
  ['one that is a standard parameter as well', { ...bound, settingName: 'seed' }, { ...setting, settingName: 'seed' }],
  ['a model without its kind', { ...bound, type: 'model' }, { ...setting, type: 'model' }],
  [
    'a model with its kind',
    { ...bound, type: 'model', modelType: 'loras' },
    { ...bound, type: 'model', modelType: 'loras' },
  ],
])('%s is read as what it can be', (_, written, expected) => {
  expect(read({ ...comfy, settings: [written] })?.settings).toEqual([expected])
})

test('a variant merges settings by label and workflows by node and input, and replaces other lists', () => {
  const base = drawing({
    settings: [bound, { ...setting, label: 'Old' }],
    tags: ['a'],
    variants: [
      {
        name: 'Fast',
        removeSettings: ['Old'],
        overrides: {
          tags: ['fast'],
          settings: [
            { label: 'Steps', defaultValue: 8 },
            { ...setting, label: 'New' },
            { label: 'Old', defaultValue: 1 },
          ],
          comfyUiApiWorkflow: { 2: { inputs: { steps: 8 } }, 3: { class_type: 'Save' } },
        },
      },
    ],
  })
  // A deep copy, because a merge that wrote into a nested setting or node would change `base` and
  // the expected value along with it.
  const before = structuredClone(base)
  // The override for Steps adds only its default of 8 and keeps the rest of `bound`. Old is merged
  // as well, yet it's missing here because `removeSettings` is applied after the merge. In node 2
  // `steps` goes from 20 to 8 while `model` and `text` stay, and node 3 is new.
  expect(applyVariant(base, 'Fast', quiet)).toEqual({
    ...base,
    tags: ['fast'],
    settings: [
      { ...bound, defaultValue: 8 },
      { ...setting, label: 'New' },
    ],
    comfyUiApiWorkflow: {
      ...workflow,
      2: { ...workflow[2], inputs: { ...workflow[2].inputs, steps: 8 } },
      3: { class_type: 'Save' },
    },
  })
  expect(base).toEqual(before)
})

test('a variant can bring a workflow of its own', () => {
  const own = { 9: { class_type: 'Other' } }
  const base = drawing({
    variants: [
      { name: 'Own', replaceWorkflow: true, overrides: { comfyUiApiWorkflow: own } },
      { name: 'None', replaceWorkflow: true },
    ],
  })
  // Merging alone would give nodes 1, 2 and 9; `replaceWorkflow` leaves just 9. The second variant
  // sets the flag but brings no workflow, so the base keeps its own.
  expect([
    applyVariant(base, 'Own', quiet).comfyUiApiWorkflow,
    applyVariant(base, 'None', quiet).comfyUiApiWorkflow,
  ]).toEqual([own, workflow])
})

// The lookup compares `name` only, so the display name Quick finds nothing. The third row fails
// validation after the merge, and the fourth is turned down by `isSameKind` because its type is no
// longer `comfy`.
test.each([
  ['isn’t there', 'Gone', {}],
  ['is known by its label only', 'Quick', {}],
  ['breaks the preset', 'Fast', { backend: 'other' }],
  ['turns it into another kind', 'Fast', { type: 'chat', backends: ['llamaCPP'] }],
])('a variant that %s leaves the preset as it was', (_, name, overrides) => {
  const base = drawing({ variants: [{ name: 'Fast', displayName: 'Quick', overrides }] })
  expect(applyVariant(base, name, quiet)).toBe(base)
})

test('a preset file can’t reach other objects', () => {
  // Parsed from text on purpose: `JSON.parse` makes `__proto__` an own key, as a preset file
  // would, while in an object literal it would set the prototype instead.
  const overrides = JSON.parse(
    '{"__proto__":{"hacked":1},"constructor":{"prototype":{"hacked":1}},"comfyUiApiWorkflow":{"__proto__":{"hacked":1}}}',
  )
  const applied = applyVariant(drawing({ variants: [{ name: 'Fast', overrides }] }), 'Fast', quiet)
  // `in` also looks along the prototype chain, so it would notice a key that had landed on
  // `Object.prototype`.
  expect([applied.name, 'hacked' in {}, 'hacked' in applied.comfyUiApiWorkflow]).toEqual(['Draw', false, false])
})

test('tells the first variant and whether a prompt is needed', () => {
  const prompt = (modifiable: boolean) =>
    presetRequiresUserPrompt(drawing({ settings: [{ ...setting, type: 'string', settingName: 'prompt', modifiable }] }))
  const talk = PresetSchema.parse({ ...chat, variants: [] }) as ChatPreset
  // A prompt setting that can't be modified asks nothing of the user, and neither does a preset
  // without one. An empty list of variants gives undefined, like a missing list.
  expect([prompt(true), prompt(false), presetRequiresUserPrompt(drawing({})), getFirstVariantName(talk)]).toEqual([
    true,
    false,
    false,
    undefined,
  ])
})
