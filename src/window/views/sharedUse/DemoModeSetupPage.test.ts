/*
 * Mounts the set-up page over a faked host and works it through its fields and buttons, as an
 * administrator would. Each test begins with open(), which makes a fresh window with the given
 * answers, has the wizard open the set-up and mounts the page. The small helpers read the page
 * that open() mounted last, so none of them can be used before it. finish() presses the last
 * button and returns the draft that the form has handed to the wizard, which is where the chosen
 * options and the passcode's hash are checked.
 */
import { flushPromises, mount, type VueWrapper } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { CLASSROOM_OPTIONS, TRADE_SHOW_OPTIONS } from '../../../common/lib/sharedUse/options.ts'
import { verifyDemoPasscode } from '../../../common/lib/sharedUse/passcode.ts'
import type { SharedUsePresetEntry } from '../../../common/types/sharedUse.ts'
import { useBackendServices } from '../../store/backendServices.ts'
import { useSetupWizard } from '../../store/setup/setupWizard.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import type { Answers } from '../../testing/hostApi.ts'
import '../../testing/partTexts.ts'
import { asFiles, comfyPreset } from '../../testing/presets.ts'
import { service } from '../../testing/services.ts'
import DemoModeSetupPage from './DemoModeSetupPage.vue'

/**
 * The kind follows from the category: 'chat' and 'audio' give 'chat', everything else gives
 * 'comfy'. Only a preset built with false at the end, such as Raw Image, is touched by the locked
 * safety filter.
 */
const preset = (name: string, category: string, hasSafetyNode = true): SharedUsePresetEntry => ({
  name,
  kind: category === 'chat' || category === 'audio' ? 'chat' : 'comfy',
  category,
  hasSafetyNode,
})
const PRESETS = [
  preset('Assistant', 'chat'),
  preset('Agent', 'chat'),
  preset('Pro Image', 'create-images'),
  preset('Raw Image', 'create-images', false),
]

let page: VueWrapper

interface Opening extends Answers {
  enabling?: boolean
  presets?: () => Promise<SharedUsePresetEntry[]>
}

/**
 * The presets come as a function, so a test can pass a promise that is still open or one that
 * rejects. Other answers are spread last and go straight to the faked host.
 */
async function open({ enabling = true, presets = async () => PRESETS, ...answers }: Opening = {}) {
  freshWindow({ 'demoMode:listPresets': presets, ...answers })
  const wizard = useSetupWizard()
  wizard.openDemoModeSetup(enabling)
  page = mount(DemoModeSetupPage)
  await flushPromises()
  return wizard
}

/**
 * Looks for the id as an attribute, because ids such as "demo-preset-create-images-Pro Image"
 * contain spaces and can't be written as a # selector.
 */
const tick = (id: string) => page.get<HTMLInputElement>(`[id="${id}"]`)
const done = () => page.findAll('button').at(-1)!
const template = () => page.get('[role=radio][aria-checked=true]').text()
const problem = () => page.findAll('[role=alert]').map((alert) => alert.text())
/**
 * The draft from before the click is kept and compared by identity, so a second draft with equal
 * content would still count as new. With the button disabled no draft comes, and the poll fails.
 */
const finish = async () => {
  const { demoModeDraft } = useSetupWizard()
  await done().trigger('click')
  // A passcode is hashed asynchronously before the form hands over its draft, so one flush after
  // the click might not be enough.
  await expect.poll(() => useSetupWizard().demoModeDraft).not.toBe(demoModeDraft)
  return useSetupWizard().demoModeDraft!
}

test('a station can’t be turned on before somebody can turn it off again', async () => {
  const wizard = await open()
  const type = async (passcode: string, confirmation: string) => {
    await tick('demo-passcode').setValue(passcode)
    await tick('demo-passcode-confirm').setValue(confirmation)
    return [problem(), done().attributes('disabled') === undefined]
  }
  expect(await type('', '')).toEqual([['Set an Admin Passcode to turn Shared Use Mode on.'], false])
  // An empty confirmation isn't reported as a mismatch yet, but the two fields differ, so the
  // button stays disabled without a message.
  expect(await type('open', '')).toEqual([[], false])
  expect(await type('open', 'opne')).toEqual([['The passcodes do not match.'], false])
  expect(await type('open', 'open')).toEqual([[], true])
  const { enabled, passcodeHash, options } = await finish()
  expect([enabled, options, wizard.wizardPage]).toEqual([true, TRADE_SHOW_OPTIONS, 'main'])
  expect(await verifyDemoPasscode('open', passcodeHash!)).toBe(true)
})

test.each([
  ['demo-reset-timeout', '', true],
  ['demo-reset-timeout', ' 30 ', true],
  ['demo-reset-timeout', '0', false],
  ['demo-reset-timeout', '2.5', false],
  ['demo-reset-timeout', 'abc', false],
  ['demo-safety-strength', '0', true],
  ['demo-safety-strength', '0,5', true],
  ['demo-safety-strength', '1.01', false],
  ['demo-safety-strength', '', false],
])('%s takes %j: %s', async (field, text, isTaken) => {
  // Without enabling, a missing passcode doesn't block the button, so the field under test alone
  // decides.
  await open({ enabling: false })
  await tick(field).setValue(text)
  // An empty timeout means none and ' 30 ' is trimmed to 30, while '2.5' is no whole number. '0,5'
  // is read as 0.5, but an empty strength is no number at all.
  expect([problem().length === 0, done().attributes('disabled') === undefined]).toEqual([isTaken, isTaken])
})

test('whoever changes a template goes on with exactly what it showed', async () => {
  await open({ enabling: false })
  expect(
    ['chat-Agent', 'chat-Assistant', 'create-images-Pro Image'].map((id) => tick(`demo-preset-${id}`).element.checked),
  ).toEqual([false, true, true])
  await tick('demo-preset-chat-Assistant').setValue(false)
  expect(template()).toContain('Custom')
  await tick('demo-disable-prompt').setValue(true)
  expect(
    [tick('demo-sample-prompts'), tick('demo-attachments')].map(({ element }) => [element.checked, element.disabled]),
  ).toEqual([
    [true, true],
    [false, true],
  ])
  // Pictures that nothing filters stay hidden while the filter is locked, whatever is chosen.
  const raw = () => tick('demo-preset-create-images-Raw Image').element
  expect([raw().checked, raw().disabled]).toEqual([false, true])
  // The order counts: the first change writes down what the template hid, Agent and Raw Image, and
  // only then is Assistant added at the end.
  expect((await finish()).options).toEqual({
    ...TRADE_SHOW_OPTIONS,
    demoModeTemplate: 'custom',
    demoModePromptDisabled: true,
    demoModeDisabledPresets: ['Agent', 'Raw Image', 'Assistant'],
  })

  await open({ enabling: false })
  await page.findAll('[role=radio]')[1]!.trigger('click')
  expect((await finish()).options).toEqual(CLASSROOM_OPTIONS)
})

test('an option that is changed before the presets are known opens none of them', async () => {
  const list = Promise.withResolvers<SharedUsePresetEntry[]>()
  await open({ enabling: false, presets: () => list.promise })
  // With no names loaded, the form changes the option but keeps the template, and remembers to
  // turn it into a custom one later.
  await tick('demo-kiosk').setValue(false)
  expect([template(), tick('demo-kiosk').element.checked]).toEqual([expect.stringContaining('Trade-show'), false])
  list.resolve(PRESETS)
  await flushPromises()
  expect(template()).toContain('Custom')
  expect((await finish()).options.demoModeDisabledPresets).toEqual(['Agent', 'Raw Image'])

  // When the names never come, the list stays null under the template's name. An empty list in its
  // place would no longer say what the template hides.
  await open({ enabling: false, presets: () => Promise.reject(new Error('gone')) })
  await tick('demo-kiosk').setValue(false)
  const { options } = await finish()
  expect([options.demoModeKiosk, options.demoModeTemplate, options.demoModeDisabledPresets]).toEqual([
    false,
    'tradeShow',
    null,
  ])
})

test('the way back leaves everything as it was', async () => {
  const wizard = await open()
  await tick('demo-kiosk').setValue(false)
  await page.findAll('button').at(-2)!.trigger('click')
  expect([wizard.wizardPage, wizard.demoModeDraft, wizard.demoModeSetupEnabling]).toEqual(['main', null, false])
})

test('a preset that this computer cannot have isn’t offered to visitors', async () => {
  await open({
    getServices: () => [service('comfyui-backend')],
    reloadPresets: () =>
      asFiles(comfyPreset('Pro Image', { requiresService: 'karvex-backend' }), comfyPreset('Raw Image')),
  })
  // The services reach their store only here, after the page is mounted, so the list of presets
  // has to follow a later change.
  await useBackendServices().hydrateFromMain()
  await flushPromises()
  // Cutting at the last hyphen gives the name only because no preset name here has a hyphen
  // itself.
  const names = page.findAll('[id^=demo-preset-create-images-]').map((box) => box.attributes('id')!.split('-').at(-1))
  expect(names).toEqual(['Raw Image'])
})
