import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import type { VramWarningRequest } from '../../../common/types/permissions.ts'
import type { Preset } from '../../../common/types/preset.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { asFiles, chatPreset, comfyPreset } from '../../testing/presets.ts'
import { service } from '../../testing/services.ts'
import { pretend, standIn } from '../../testing/standIns.ts'
import { useBackendServices } from '../backendServices.ts'
import { useTextInference } from '../chat/textInference.ts'
import { useCloudMode } from '../cloud/cloudMode.ts'
import { useDialogStore } from '../dialog.ts'
import { useErrors } from '../errors.ts'
import { usePresets } from '../presets.ts'
import { usePromptStore } from '../prompt.ts'
import { useSetupWizard } from '../setup/setupWizard.ts'
import { useDemoMode } from '../sharedUse/demoMode.ts'
import { toast } from '../toast.ts'
import { usePresetSwitching } from './presetSwitching.ts'

/**
 * Its category alone makes the switch ask about memory, whatever the list of high-memory names
 * holds.
 */
const video = comfyPreset('Film', { category: 'create-videos' })
/**
 * Fine stands behind Draft but has a display priority, and the tests expect image mode to open
 * with Fine. Assistant, Writer and Agent share the last-used category `chat`, though Agent belongs
 * to a mode of its own.
 */
const catalogue = [
  chatPreset('Assistant'),
  chatPreset('Writer'),
  chatPreset('Agent', { agentPreset: true }),
  chatPreset('Speech', { category: 'audio', ttsPreset: true }),
  comfyPreset('Draft'),
  comfyPreset('Fine', { displayPriority: 1, variants: [{ name: 'a' }, { name: 'b' }] }),
  video,
]

beforeEach(() => {
  // Failed switches are part of these tests, so their console output is silenced.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(toast, 'error').mockReturnValue({ hide() {} })
})

async function open(presets: Preset[] = catalogue) {
  const host = freshWindow({ reloadPresets: () => asFiles(...presets) })
  const prompt = usePromptStore()
  const loaded: string[] = []
  // The recorders note the active preset's name at the moment of the call. An entry therefore
  // shows which loader ran and also that the preset had been activated before its settings were
  // loaded.
  pretend(useTextInference(), {
    loadSettingsForActivePreset: () => void loaded.push(`chat ${usePresets().activePresetName}`),
  })
  standIn({
    imagePanel: { loadSettingsForActivePreset: () => void loaded.push(`image ${usePresets().activePresetName}`) },
  })
  // Modules fetched with `import()` come first: their arrival queues further promises, which the
  // flush then runs down.
  await vi.dynamicImportSettled()
  await flushPromises()
  // A function, so that each call reads the stores anew instead of keeping the state at opening.
  const now = () => [prompt.currentMode, usePresets().activePresetName]
  return { host, prompt, presets: usePresets(), switching: usePresetSwitching(), loaded, now }
}

test('a switch activates the preset with its variant, moves the mode and loads the settings', async () => {
  const { presets, switching, loaded, now } = await open()
  // Activating Fine first gives it variant `a` through the watcher in selection.ts; the switch
  // then overwrites that with `b`. Only the end state is checked, together with a single loading
  // of the settings.
  expect(await switching.switchPreset('Fine', { variant: 'b' })).toEqual({ success: true })
  expect([now(), presets.activeVariantName, loaded, presets.lastUsedPresetName]).toEqual([
    ['imageGen', 'Fine'],
    { Fine: 'b' },
    ['image Fine'],
    { 'create-images': 'Fine' },
  ])
  // Agent becomes active while the mode stays at imageGen and the last-used record keeps Fine:
  // each option holds back its own step and nothing else.
  await switching.switchPreset('Agent', { skipModeSwitch: true, skipLastUsedUpdate: true })
  expect([now(), presets.lastUsedPresetName]).toEqual([['imageGen', 'Agent'], { 'create-images': 'Fine' }])
})

test('an unknown preset is told once, and a second switch waits for nobody', async () => {
  const { switching } = await open()
  // Not awaited on purpose. The switch marks itself as running before its first pause, so the next
  // call already finds it busy and is turned away at once.
  const first = switching.switchPreset('Draft')
  expect(await switching.switchPreset('Fine')).toEqual({ success: false, error: 'Preset switch already in progress' })
  // The elements are evaluated in order: Draft is finished before X is asked for. Otherwise X
  // would be refused as a second switch and not as an unknown preset.
  expect([await first, await switching.switchPreset('X')]).toEqual([
    { success: true },
    { success: false, error: 'Preset not found: X' },
  ])
  // One toast for two failures: the refusal of a running switch returns early, and only the
  // unknown name is thrown and reported.
  expect(vi.mocked(toast.error).mock.calls).toEqual([['Could not switch preset.']])
  expect([useErrors().lastError?.code, switching.isSwitching]).toEqual(['preset/switch-failed', false])
})

test('a mode whose preset lacks its backend gives way to the one that works', async () => {
  const { host, prompt, switching, now } = await open()
  await switching.switchPreset('Speech')
  // Speech was activated without a check of services, being a speech preset. From here on the chat
  // backend is known and not set up, so picking chat raises the warning and the mode returns to
  // audio.
  host.answer({ getServices: () => [service('llamacpp-backend', { isSetUp: false })] })
  await useBackendServices().hydrateFromMain()
  prompt.setCurrentMode('chat')
  await flushPromises()
  expect([now(), useDialogStore().warningDialogVisible]).toEqual([['audio', 'Speech'], true])
})

test('a declined memory warning changes nothing', async () => {
  const { host, switching, now } = await open()
  const confirmMemoryUse = vi.fn((_request: VramWarningRequest) => ({ success: true as const, confirmed: false }))
  host.answer({ 'permissions:requestVramWarning': confirmMemoryUse })
  const before = now()
  // The question comes before any step of the activation, so a refusal has nothing to undo. The
  // result has no error text, which tells it from a failure.
  expect([await switching.switchPreset('Film'), now()]).toEqual([{ success: false }, before])
  expect(confirmMemoryUse.mock.calls[0][0].presetName).toBe('Film')
  // With guidance on, the switch goes ahead without asking; the count of calls stays at 1 from the
  // first attempt.
  pretend(useDemoMode(), { guidance: true })
  expect([await switching.switchPreset('Film'), now(), confirmMemoryUse.mock.calls.length]).toEqual([
    { success: true },
    ['video', 'Film'],
    1,
  ])
})

test('a chat preset without a backend offers set-up, unless the cloud can serve it', async () => {
  const { switching } = await open()
  const openSetup = vi.fn()
  pretend(useSetupWizard(), { openWizard: openSetup })
  expect((await switching.switchPreset('Assistant')).success).toBe(true)

  // One service that is set up is not enough: it has to be among the preset's own backends. The
  // second one here is ready, and Agent is still refused.
  useBackendServices().info = [service('llamacpp-backend', { isSetUp: false }), service('karvex-backend')]
  expect(await switching.switchPreset('Agent')).toEqual({ success: false, error: 'Required backend not available' })
  // Accepting the warning runs the action that was handed to the dialog, which opens the wizard.
  useDialogStore().answerWarning(true)
  expect(openSetup).toHaveBeenCalledOnce()
  expect((await switching.switchPreset('Speech')).success).toBe(true)
  useCloudMode().isFeatureEnabled = true
  expect((await switching.switchPreset('Agent')).success).toBe(true)
  // Switched off again so that the last case succeeds through its installed service and not
  // through the cloud.
  useCloudMode().isFeatureEnabled = false
  useBackendServices().info = [service('llamacpp-backend')]
  expect((await switching.switchPreset('Assistant')).success).toBe(true)
})

test('when the catalogue changes, the active preset is loaded again, or another of its mode takes its place', async () => {
  const { host, presets, switching, loaded, now } = await open()
  await switching.switchPreset('Draft')
  // The same presets arrive as a new list, which is enough to trigger the watcher. It starts the
  // reconciliation without awaiting it, hence the flush after the reload.
  host.answer({ reloadPresets: () => asFiles(...catalogue) })
  await presets.loadPresetsFromFiles()
  await flushPromises()
  expect(loaded).toEqual(['image Draft', 'image Draft'])
  // Draft was in the list before and is missing now, so the first preset left for image mode is
  // switched to.
  host.answer({ reloadPresets: () => asFiles(...catalogue.filter(({ name }) => name !== 'Draft')) })
  await presets.loadPresetsFromFiles()
  await flushPromises()
  expect(now()).toEqual(['imageGen', 'Fine'])
})

test('a mode opens with the preset last used there, else with the first of its list', async () => {
  const { prompt, presets, now } = await open()
  prompt.setCurrentMode('imageGen')
  // The mode moves within the call itself; the matching preset follows after the flush.
  expect(prompt.currentMode).toBe('imageGen')
  await flushPromises()
  expect(now()).toEqual(['imageGen', 'Fine'])
  // The record is kept by category, and Agent's category is chat. Asking for chat therefore ends
  // in agent mode, because the switch moves the mode to that of the preset.
  presets.setLastUsedPreset('chat', 'Agent')
  prompt.setCurrentMode('chat')
  await flushPromises()
  expect(now()).toEqual(['agent', 'Agent'])
  // Two names in turn show that the record decides, not the position in the list.
  for (const name of ['Assistant', 'Writer']) {
    presets.setLastUsedPreset('chat', name)
    prompt.setCurrentMode('chat')
    await flushPromises()
    expect(now()).toEqual(['chat', name])
  }
})

test('of modes that are picked in a hurry the last one stays, without going back in between', async () => {
  const { prompt, presets, now } = await open()
  presets.setLastUsedPreset('chat', 'Assistant')
  // Holds the mode at each loading of image or video settings. The single entry `chat` means that
  // only one such preset got that far, and that its switch did not pull the mode back from the
  // last pick.
  const seen: string[] = []
  standIn({ imagePanel: { loadSettingsForActivePreset: () => void seen.push(prompt.currentMode) } })
  for (const mode of ['imageGen', 'video', 'chat'] as const) prompt.setCurrentMode(mode)
  await flushPromises()
  expect([now(), seen]).toEqual([['chat', 'Assistant'], ['chat']])
})

test('a media mode whose backend hasn’t been looked for yet opens', async () => {
  const { prompt } = await open()
  // Not set up, but the status says that nobody has checked yet. The next test leaves the status
  // out and is refused.
  useBackendServices().info = [service('comfyui-backend', { isSetUp: false, status: 'uninitializedStatus' })]
  expect([prompt.setCurrentMode('video'), useDialogStore().warningDialogVisible]).toEqual([true, false])
})

test('a media mode without its backend offers set-up and stays closed', async () => {
  const { prompt } = await open()
  useBackendServices().info = [service('comfyui-backend', { isSetUp: false })]
  expect([prompt.setCurrentMode('video'), prompt.currentMode, useDialogStore().warningDialogVisible]).toEqual([
    false,
    'chat',
    true,
  ])
})

// The columns are the title, the start page if there is one, the stored preset, and the expected
// mode with its preset. A start page wins over the stored preset; a stored image preset leaves the
// mode at chat.
test.each([
  ['a start page', 'imageGen', 'Assistant', ['imageGen', 'Fine']],
  ['an agent preset', null, 'Agent', ['agent', 'Agent']],
  ['a speech preset', null, 'Speech', ['audio', 'Speech']],
  ['an image preset', null, 'Draft', ['chat', 'Draft']],
] as const)('a window that opens with %s', async (_, startPage, stored, expected) => {
  const { prompt, presets, now } = await open()
  // Puts the window back to the moment when the stored name is known and the catalogue hasn't
  // arrived.
  Object.assign(presets, { activePresetName: stored, catalogLoaded: false })
  if (startPage) prompt.setCurrentMode(startPage)
  else prompt.alignModeToActivePreset()
  useBackendServices().info = [service('comfyui-backend', { isSetUp: false, status: 'uninitializedStatus' })]
  // Called while the catalogue still counts as missing; the outcome is read only after
  // `catalogLoaded` has turned true.
  prompt.syncModeToActivePreset()
  presets.catalogLoaded = true
  await flushPromises()
  expect(now()).toEqual(expected)
})

test("a prompt goes to the current mode's view, and without one nothing happens", async () => {
  const { prompt } = await open()
  prompt.submitPrompt('lost')
  expect(prompt.promptSubmitted).toBe(false)
  const heard: string[] = []
  prompt.registerSubmitCallback('chat', (text) => heard.push(`old ${text}`))
  // A second registration for the same mode replaces the first, so `old hello` is never heard.
  prompt.registerSubmitCallback('chat', (text) => heard.push(text))
  prompt.registerCancelCallback('chat', () => heard.push('stop'))
  prompt.submitPrompt('hello')
  expect([prompt.promptSubmitted, heard]).toEqual([true, ['hello']])
  prompt.cancelProcessing()
  prompt.unregisterSubmitCallback('chat')
  prompt.submitPrompt('gone')
  expect([prompt.promptSubmitted, heard]).toEqual([false, ['hello', 'stop']])
})

test('the bar is free when its newest prompt is carried out or refused, not when an earlier one is', async () => {
  const { prompt } = await open()
  // Each submission gets a promise of its own, which lets the test settle them in an order of its
  // choosing.
  const works: PromiseWithResolvers<void>[] = []
  prompt.registerSubmitCallback('chat', () => {
    works.push(Promise.withResolvers())
    return works.at(-1)!.promise
  })
  const [earlier, newest] = [prompt.submitPrompt('Why?'), prompt.submitPrompt('And how?')]
  // The earlier prompt ends while the newer one is still running, and the bar has to stay busy.
  works[0]!.resolve()
  await earlier
  expect(prompt.promptSubmitted).toBe(true)
  works[1]!.reject(new Error('Refused'))
  // The refusal reaches whoever submitted the prompt, and the bar is released all the same.
  await expect(newest).rejects.toThrow('Refused')
  expect(prompt.promptSubmitted).toBe(false)
})
