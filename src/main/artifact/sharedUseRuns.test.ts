/*
 * Sets a request with a forged workflow against the preset that the main process offers, and looks
 * at which parts of each come out. `decide` fills in what a case leaves out and passes it to
 * enforceSharedUseOnRun. With a locked strength the offered preset replaces the sent one, with a
 * null strength only the lists of what to install are replaced, and without a policy the request
 * comes back as it was.
 */
import { expect, test } from 'vitest'
import { CLASSROOM_OPTIONS } from '../../common/lib/sharedUse/options.ts'
import { ComfyUiPresetSchema, type ComfyUiPreset } from '../../common/types/preset.ts'
import { enforceSharedUseOnRun, lockSafetyStrength, type SharedUseRunRequest } from './sharedUseRuns.ts'

const target = (nodeTitle: string, nodeInput = 'x') => ({
  type: 'number' as const,
  label: nodeTitle,
  displayed: true,
  modifiable: true,
  nodeTitle,
  nodeInput,
})
const safety = { _meta: { title: 'SafetyCheckerStrength' }, inputs: { op: 'Sub', a: 1, b: 0.5 } }
const preset = (fields: Partial<ComfyUiPreset>) =>
  ComfyUiPresetSchema.parse({
    type: 'comfy',
    backend: 'comfyui',
    name: 'P',
    comfyUiApiWorkflow: { 7: safety },
    ...fields,
  })
const own = preset({
  settings: [target('Declared'), target('SafetyCheckerStrength', 'b')],
  variants: [{ name: 'Checked' }],
})

const policy = {
  safetyStrength: 0.9,
  previewDisabled: true,
  options: { ...CLASSROOM_OPTIONS, demoModeDisabledPresets: ['Off'] },
}
const forged = preset({ comfyUiApiWorkflow: { 7: { ...safety, inputs: { op: 'Add', a: 0, b: 0 } } } })
/**
 * Only the first gets through a locked checker: the second has no setting in `own`, and the third
 * has one but aims at the checker itself.
 */
const inputs = [
  { ...target('Declared'), current: 5 },
  { ...target('Undeclared'), current: 6 },
  { ...target('SafetyCheckerStrength', 'b'), current: 0 },
]
/**
 * Null for `rules` means no policy, whereas undefined would bring back the default.
 */
const decide = (
  request: Partial<SharedUseRunRequest>,
  rules: typeof policy | null = policy,
  offered: ComfyUiPreset | undefined = own,
) => enforceSharedUseOnRun({ preset: forged, inputs, showPreview: true, ...request }, rules, async () => offered)

test('under a locked checker the main process’s own workflow runs, with the declared inputs alone', async () => {
  expect(await decide({})).toEqual({ preset: own, inputs: inputs.slice(0, 1), showPreview: false, trusted: own })
  expect(await decide({}, null)).toEqual({ preset: forged, inputs, showPreview: true })
  expect(await decide({}, { ...policy, safetyStrength: null! })).toEqual({ preset: forged, inputs, showPreview: false })
})

test('what a run installs is never for a visitor to say, also without a locked checker', async () => {
  const parts = (name: string) => ({ requiredCustomNodes: [`${name}/nodes`], requiredPythonPackages: [name] })
  const request = { preset: preset(parts('visitor')) }
  const decision = await decide(request, { ...policy, safetyStrength: null! }, preset(parts('owner')))
  expect(decision).toMatchObject({ preset: parts('owner') })
})

// The first is refused by name, the second because `own` has no variant 'Unchecked', the third
// because the offered workflow lacks the checker's node.
test.each([
  [{ preset: { ...forged, name: 'Off' } }, own, '"Off" is turned off in Shared Use Mode.'],
  [{ variant: 'Unchecked' }, own, '"P" has no safety checker, so it is not available in Shared Use Mode.'],
  [{}, preset({ comfyUiApiWorkflow: {} }), '"P" has no safety checker, so it is not available in Shared Use Mode.'],
])('refuses %j', async (request, offered, error) => {
  expect(await decide(request, policy, offered)).toEqual({ error })
})

test('the checker is put back as it was, with the strength that the administrator wants', () => {
  // A copy, because the call changes the workflow in place and `forged` is shared by the tests.
  const workflow = structuredClone(forged.comfyUiApiWorkflow)
  lockSafetyStrength(workflow, own, 0.75)
  expect(workflow[7]!.inputs).toEqual({ op: 'Sub', a: 1, b: 0.75 })
})
