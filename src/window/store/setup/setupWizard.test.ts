/*
 * Drives the set-up store through its own methods, with a fake host and a fake installer in place
 * of the main process. A test opens a window with given component states and stored settings, lets
 * the store initialize or open the wizard, makes choices and often commits them. It then checks
 * where the window ended up, which page the wizard shows, what the installer did in which order
 * and what was saved. The host, the installer and the settings are shared variables that each call
 * of open() replaces, so a test must call it before it reads them.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { BackendServiceName, BackendStatus } from '../../../common/types/services.ts'
import { LocalSettingsSchema, SharedUseOptionsSchema, type LocalSettings } from '../../../common/types/settings.ts'
import Dialog from '../../components/widgets/Dialog.vue'
import { freshWindow } from '../../testing/freshWindow.ts'
import type { Answers, FakeHostApi } from '../../testing/hostApi.ts'
import { fakeInstaller, type FakeInstaller } from '../../testing/installer.ts'
import { asFiles, chatPreset } from '../../testing/presets.ts'
import { service } from '../../testing/services.ts'
import { pretend, standIn } from '../../testing/standIns.ts'
import { useBackendServices } from '../backendServices.ts'
import { useConversations } from '../chat/conversations.ts'
import { useCloudMode } from '../cloud/cloudMode.ts'
import { useGlobalSetup } from '../globalSetup.ts'
import { usePresets } from '../presets.ts'
import { useDemoMode } from '../sharedUse/demoMode.ts'
import { toast } from '../toast.ts'
import { useSetupWizard } from './setupWizard.ts'

type States = Partial<Record<BackendServiceName, BackendStatus>>

let host: FakeHostApi
let installer: FakeInstaller
let settings: LocalSettings

beforeEach(() => {
  // Keeps expected warnings out of the test output. The replaced toast.error lets tests count and
  // read what the user is told.
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  vi.spyOn(toast, 'error').mockImplementation(() => ({ hide: () => {} }))
})
afterEach(() => {
  vi.useRealTimers()
})

/**
 * The installer is made first because its answers go into the host, and is connected once the host
 * exists. The store is fetched last, when the window it asks is in place.
 */
function open(states: States, stored: Partial<LocalSettings> = {}, answers: Answers = {}) {
  installer = fakeInstaller(states)
  settings = LocalSettingsSchema.parse(stored)
  host = freshWindow({
    ...installer.answers,
    getInitSetting: () => ({
      modelLists: { embedding: [] },
      modelPaths: { ggufLLM: '', karvexLLM: '', embedding: '' },
      version: '1.4.0',
      modelFolderReadOnly: false,
    }),
    // Reads the variable at the time of the call, so the store sees what it saved before.
    getLocalSettings: () => settings,
    updateLocalSettings(changes) {
      // Replaces the object instead of changing it. Tests therefore read settings anew after each
      // step and don't hold on to an earlier object.
      settings = { ...settings, ...changes }
      return { success: true }
    },
    // With no stored product mode, 'essentials' becomes the pending mode, and 'Card' is the device
    // that a commit saves. Several expectations below rest on these two values.
    detectHardwareForModeRecommendation: () => ({
      success: true,
      recommendedMode: 'essentials',
      isEarned: true,
      hasVoriduGpu: false,
      modeCatalog: [],
      detectedDevices: [{ device: '0', name: 'Card', gpuDeviceId: null, category: 'dgpu' }],
    }),
    ...answers,
  })
  installer.connect(host)
  return useSetupWizard()
}

/**
 * ComfyUI is missing on purpose: an optional component that isn't installed doesn't keep the
 * workbench closed, as the first case below shows.
 */
const all: States = { 'ai-backend': 'running', 'llamacpp-backend': 'running', 'comfyui-backend': 'notInstalled' }
const fresh: States = {
  'ai-backend': 'notInstalled',
  'llamacpp-backend': 'notInstalled',
  'comfyui-backend': 'notInstalled',
}

// Only the first case goes straight to the workbench. The second differs from it in nothing but
// the missing product mode, and there the pending mode falls back to the recommended 'essentials'.
test.each<[string, States, Partial<LocalSettings>, string]>([
  ['everything that is needed is there', all, { productMode: 'studio' }, 'running'],
  ['nobody has chosen a product mode', all, {}, 'setupWizard'],
  ['the required service is missing', fresh, { productMode: 'studio' }, 'setupWizard'],
  [
    'an optional component failed',
    { ...all, 'comfyui-backend': 'installationFailed' },
    { productMode: 'studio' },
    'setupWizard',
  ],
])('when %s', async (_, states, stored, expected) => {
  const wizard = open(states, stored)
  await wizard.initialize()
  expect([useGlobalSetup().loadingState, wizard.pendingProductMode]).toEqual([
    expected,
    stored.productMode ?? 'essentials',
  ])
})

test('the decision waits until the required service knows itself, and no longer', async () => {
  const wizard = open({ 'ai-backend': 'uninitializedStatus' }, { productMode: 'studio' })
  await wizard.initialize()
  // initialize() has returned, yet the decision is still open: as long as the status is unknown,
  // the window neither opens the workbench nor shows the wizard.
  expect(useGlobalSetup().loadingState).toBe('verifyBackend')
  // The service is only known here, not running. That settles the decision, and its start follows
  // from it.
  host.emit({ type: 'service', info: service('ai-backend', { isRequired: true, status: 'notYetStarted' }) })
  await flushPromises()
  expect([useGlobalSetup().loadingState, installer.done]).toEqual(['running', ['start ai-backend']])
})

test('a start that fails says why', async () => {
  // The rejection doesn't reach the caller of initialize(); it ends as a state and a message in
  // the global set-up store.
  await open(all, {}, { getInitSetting: () => Promise.reject(new Error('The disk is full.')) }).initialize()
  const { loadingState, errorMessage } = useGlobalSetup()
  expect([loadingState, errorMessage]).toEqual(['failed', 'The disk is full.'])
})

test('a commit keeps the choices first, then installs one after the other, speech last, and opens the workbench', async () => {
  // Speech is listed first here, so its last place in the result can't come from the order of the
  // states.
  const wizard = open({ 'whisper-backend': 'notInstalled', ...fresh })
  await wizard.initialize()
  expect([wizard.primaryLabel, wizard.canClose]).toEqual(['Install & Continue', false])
  await wizard.toggleBackend('comfyui-backend', false)
  const kept: unknown[] = []
  // Notes the settings at the moment each installation begins. Had the commit saved mode and
  // device only afterwards, the first entry would lack them.
  installer.onInstall = (name) => void kept.push([name, settings.productMode, settings.preferredDevice?.name])
  await wizard.commitAndInstall()
  expect(kept).toEqual([
    ['ai-backend', 'essentials', 'Card'],
    ['llamacpp-backend', 'essentials', 'Card'],
    ['whisper-backend', 'essentials', 'Card'],
  ])
  expect([useGlobalSetup().loadingState, settings.disabledBackends]).toEqual(['running', ['comfyui-backend']])
})

test('a question that comes as soon as llama.cpp is there keeps the model that it loads', async () => {
  const wizard = open(fresh)
  await wizard.installBackend('llamacpp-backend')
  // A stop between installation and start would throw away a model that an early question has
  // already loaded, so the list of stop calls has to be empty.
  expect([installer.done, host.callsOf('stopService')]).toEqual([
    ['install llamacpp-backend', 'start llamacpp-backend'],
    [],
  ])
})

test('a component that fails keeps the wizard open, and the others are installed all the same', async () => {
  const wizard = open(fresh, { productMode: 'studio' })
  await wizard.initialize()
  installer.broken.add('llamacpp-backend')
  await wizard.commitAndInstall()
  // The installer also notes starts, which don't matter here. It is a function because the list
  // grows with the second commit.
  const installs = () => installer.done.filter((action) => action.startsWith('install'))
  expect(installs()).toEqual(['install ai-backend', 'install llamacpp-backend', 'install comfyui-backend'])
  expect([useGlobalSetup().loadingState, vi.mocked(toast.error).mock.calls]).toEqual([
    'setupWizard',
    [['Llama.cpp - GGUF: Setup failed']],
  ])

  installer.broken.clear()
  await wizard.commitAndInstall()
  // Three attempts from the first commit and one from the second: only the component that failed
  // is installed again.
  expect([useGlobalSetup().loadingState, installs().length]).toEqual(['running', 4])
})

test('set-up can be left again when the required service had been killed', async () => {
  const wizard = open({ ...all, 'ai-backend': 'failed' }, { productMode: 'studio' })
  // This test skips initialize(), so the states of the services have to be fetched before the
  // wizard opens.
  await useBackendServices().hydrateFromMain()
  await wizard.openWizard()
  await flushPromises()
  // Opening the wizard starts the failed service by itself, and with that service back the wizard
  // can be closed.
  expect([installer.done, wizard.canClose]).toEqual([['start ai-backend'], true])
})

// The two ways a start fails take different paths in restartBackend: a status other than 'running'
// is told after the call, a rejection in its catch, which adds the message. Either way there is
// exactly one toast.
test.each<[string, Answers['startService'], string]>([
  ['does not start', () => 'failed', 'Core Services: Service failed to start'],
  ['can not be started', () => Promise.reject(new Error('no port')), 'Core Services: Service startup failed: no port'],
])('a component that is installed and %s is not passed over in silence', async (_, startService, told) => {
  const wizard = open({ 'ai-backend': 'notInstalled' }, { productMode: 'studio' }, { startService })
  await wizard.initialize()
  await wizard.commitAndInstall()
  expect(vi.mocked(toast.error).mock.calls).toEqual([[told]])
})

// Existing chats outweigh a failed required service: the workbench opens with one warning. They
// don't outweigh a failed optional component, which still leads to the wizard.
test.each<[string, States, string, number]>([
  ['without the required service', { 'ai-backend': 'failed', 'comfyui-backend': 'running' }, 'running', 1],
  ['when only another one has failed', { 'ai-backend': 'running', 'comfyui-backend': 'failed' }, 'setupWizard', 0],
])('whoever has chats opens on %s', async (_, states, opensOn, told) => {
  const warn = vi.spyOn(toast, 'warning').mockImplementation(() => ({ hide: () => {} }))
  const wizard = open(states, { productMode: 'studio' })
  // A single message is enough to count as having chats. It has to be there before initialize(),
  // which makes the decision.
  useConversations().conversationList = { 1: [{ id: 'm', role: 'user', parts: [] }] }
  await wizard.initialize()
  expect([useGlobalSetup().loadingState, warn.mock.calls.length]).toEqual([opensOn, told])
})

// The stored product mode makes the difference: without one this is the first run, and the chat
// preset is pointed to the cloud. With one, no preset setting is touched. The speech preset is
// left alone in both cases.
test.each([
  ['the first time, and chats that something can answer', {}, { 'Chat in studio': { backend: 'cloud' } }],
  ['again, and chats that answer as the user chose', { productMode: 'essentials' }, {}],
] as const)('whoever leaves set-up finds the presets of the chosen mode %s', async (_, stored, chosen) => {
  const speech = chatPreset('Speak', { ttsPreset: true })
  const wizard = open({ 'ai-backend': 'running', 'llamacpp-backend': 'notInstalled' }, stored, {
    // The name carries the mode that is saved when the presets are read, so 'Chat in studio'
    // proves that they were reloaded after the commit had saved the new mode.
    reloadPresets: () => asFiles(chatPreset(`Chat in ${settings.productMode}`), speech),
  })
  // Both the feature and a provider's address are needed before the cloud counts as an engine.
  useCloudMode().toggleFeature(true)
  useCloudMode().updateProvider('custom', { baseUrl: 'https://models.example' })
  await usePresets().loadPresetsFromFiles()
  await wizard.initialize()
  await wizard.openWizard()
  wizard.setPendingMode('studio')
  // Otherwise the commit would install llama.cpp, a local engine would be there and the chats
  // would not be pointed to the cloud.
  await wizard.toggleBackend('llamacpp-backend', false)
  await wizard.commitAndInstall()
  const { presets, settingsPerPreset } = usePresets()
  expect([presets.map(({ name }) => name), settingsPerPreset]).toEqual([['Chat in studio', 'Speak'], chosen])
})

// Each choice is made after the commit has begun. The first commit must then stay in the wizard,
// and a second one carries the choice out.
test.each<[string, (wizard: ReturnType<typeof useSetupWizard>) => unknown]>([
  ['another product mode', (wizard) => wizard.setPendingMode('studio')],
  ['another GPU', (wizard) => wizard.setPendingPreferredDevice({ name: 'Other', gpuDeviceId: null, uuid: null })],
  ['one more component', (wizard) => wizard.toggleBackend('comfyui-backend', true)],
])('%s, chosen during an installation, is not forgotten', async (_, choose) => {
  const wizard = open(fresh)
  await wizard.initialize()
  // Switched off first, so that the last case has a component to add in the middle of the
  // installation.
  await wizard.toggleBackend('comfyui-backend', false)
  installer.onInstall = () => {
    // Removes itself before choosing, so the choice is made once and the second commit runs
    // undisturbed.
    installer.onInstall = undefined
    void choose(wizard)
  }
  await wizard.commitAndInstall()
  expect(useGlobalSetup().loadingState).toBe('setupWizard')
  await wizard.commitAndInstall()
  expect(useGlobalSetup().loadingState).toBe('running')
})

test('a component that is switched off before its turn is not installed', async () => {
  const wizard = open(fresh)
  await wizard.initialize()
  // Runs when the first installation, that of ai-backend, begins. Since llama.cpp is then skipped,
  // the commit has to look at the selection again before each component.
  installer.onInstall = () => void wizard.toggleBackend('llamacpp-backend', false)
  await wizard.commitAndInstall()
  expect(installer.done.filter((action) => action.startsWith('install'))).toEqual([
    'install ai-backend',
    'install comfyui-backend',
  ])
  // What was switched off no longer counts as missing, so the commit can lead on.
  expect(useGlobalSetup().loadingState).toBe('running')
})

test('who stops an installation stays where it can be taken up again, without a word of failure', async () => {
  const wizard = open({ 'ai-backend': 'running', 'llamacpp-backend': 'notInstalled' }, { productMode: 'studio' })
  await wizard.openWizard()
  // The call never answers, so the commit can end only through the stop and the reports sent by
  // hand below.
  host.answer({ setUpService: () => new Promise(() => {}) })
  const commit = wizard.commitAndInstall()
  await flushPromises()
  expect(wizard.primaryLabel).toBe('Installing...')
  await useBackendServices().stopSetUp('llamacpp-backend')
  host.emit({ type: 'service', info: service('llamacpp-backend', { status: 'notInstalled', isSetUp: false }) })
  host.push('serviceSetUpProgress', {
    serviceName: 'llamacpp-backend',
    step: 'start',
    status: 'failed',
    debugMessage: 'stopped',
  })
  // Would hang if stopping didn't settle the installation.
  await commit
  expect([useGlobalSetup().loadingState, wizard.primaryLabel]).toEqual(['setupWizard', 'Install & Continue'])
  // A stopped installation isn't a failed one: installBackend tells a failure only when the user
  // didn't stop it.
  expect(toast.error).not.toHaveBeenCalled()
})

test('a switch acts at once, and what it says is kept although the service refuses', async () => {
  const wizard = open(all, { productMode: 'studio' })
  await wizard.openWizard()
  await wizard.toggleBackend('llamacpp-backend', false)
  expect([
    useBackendServices().info.find(({ serviceName }) => serviceName === 'llamacpp-backend')?.status,
    settings.disabledBackends,
  ]).toEqual(['stopped', ['llamacpp-backend']])
  host.answer({ startService: () => Promise.reject(new Error('gone')) })
  // The error of the start reaches the caller, but the choice was saved before the start was
  // tried, so the list of disabled components is empty again.
  await expect(wizard.toggleBackend('llamacpp-backend', true)).rejects.toThrow('gone')
  expect(settings.disabledBackends).toEqual([])
  await wizard.toggleBackend('llamacpp-backend', false)
  // Whoever quits while it starts finds it on, too.
  host.answer({ startService: () => new Promise(() => {}) })
  // Not awaited, as this start never ends. The saved setting has to be right all the same.
  void wizard.toggleBackend('llamacpp-backend', true)
  await flushPromises()
  expect(settings.disabledBackends).toEqual([])
})

test('the build for the partner’s drive brings llama.cpp back to work, and leaves it wanted when it goes', async () => {
  // llama.cpp is installed, at rest and switched off by the user, so switching the partner's build
  // on has three things to change: the build, the stored switch and the service.
  const wizard = open(
    { ...all, 'llamacpp-backend': 'stopped' },
    { productMode: 'studio', disabledBackends: ['llamacpp-backend'] },
    { detectTrevaneSsd: () => ({ detected: true }) },
  )
  await wizard.openWizard()
  const state = () => [
    useBackendServices().llamaCppBuildVariant,
    wizard.installSelection.has('llamacpp-backend'),
    settings.disabledBackends,
    installer.done,
  ]
  await wizard.toggleTrevaneNimbrel(true)
  expect(state()).toEqual(['ssd-offload', true, [], ['start llamacpp-backend']])
  // Only the build changes back. No second start is noted, and llama.cpp stays selected and
  // enabled.
  await wizard.toggleTrevaneNimbrel(false)
  expect(state()).toEqual(['standard', true, [], ['start llamacpp-backend']])
})

test('Hybrid Cloud leads back to the main page while the required service is missing', async () => {
  const wizard = open(fresh, { productMode: 'studio' })
  await wizard.initialize()
  // While the cloud feature is off, the request leaves the wizard on its main page; once it is on,
  // the same call opens the cloud page.
  await wizard.openCloudModeSetup()
  expect(wizard.wizardPage).toBe('main')
  useCloudMode().toggleFeature(true)
  await wizard.openCloudModeSetup()
  expect(wizard.wizardPage).toBe('cloudModeSetup')
  await wizard.finishCloudModeSetup()
  // Finishing the cloud page would otherwise be a way out of set-up, but ai-backend is still
  // missing.
  expect([wizard.wizardPage, useGlobalSetup().loadingState]).toEqual(['main', 'setupWizard'])
})

test('an installation that ends leaves a page alone on which somebody types', async () => {
  const wizard = open({ 'ai-backend': 'running', 'llamacpp-backend': 'notInstalled' }, { productMode: 'studio' })
  useCloudMode().toggleFeature(true)
  await wizard.openWizard()
  // Not awaited, so that the page can be opened while the installation is under way.
  const commit = wizard.commitAndInstall()
  await wizard.openCloudModeSetup()
  await commit
  // No row needs an installation any more, yet the wizard neither changes the page nor closes.
  expect([wizard.wizardPage, wizard.rowsNeedingInstall, useGlobalSetup().loadingState]).toEqual([
    'cloudModeSetup',
    [],
    'setupWizard',
  ])
})

test('an installation that ends leads on once the dialog is closed in which somebody types', async () => {
  const wizard = open({ 'ai-backend': 'running', 'llamacpp-backend': 'notInstalled' }, { productMode: 'studio' })
  await wizard.openWizard()
  const commit = wizard.commitAndInstall()
  const dialog = mount(Dialog, { props: { open: true, title: 'Settings' } })
  await flushPromises()
  // Taken while the dialog is still open: the installation is done, but the window hasn't moved
  // on. Closing the dialog is what lets the commit finish.
  const seen = [wizard.rowsNeedingInstall, useGlobalSetup().loadingState]
  dialog.unmount()
  await commit
  expect([...seen, useGlobalSetup().loadingState]).toEqual([[], 'setupWizard', 'running'])
})

test('a Home Agent without a channel leads on to its own page', async () => {
  const wizard = open({ ...all, 'home-agent-backend': 'running' }, { productMode: 'studio' })
  await wizard.openWizard()
  // Leaves nothing to install, so the commit goes straight on to the question of the channels.
  await wizard.toggleBackend('comfyui-backend', false)
  const commit = wizard.commitAndInstall()
  // Its part comes after the window has opened.
  await flushPromises()
  // Handed in only after the commit has begun, which therefore has to wait for it. An unverified
  // channel doesn't count as set up.
  standIn({ homeAgent: { channelPrefs: { telegram: { verified: false } } } })
  await commit
  expect([wizard.wizardPage, wizard.homeAgentSetupOrigin]).toEqual(['homeAgentSetup', 'install'])
  await wizard.finishHomeAgentSetup()
  expect([wizard.wizardPage, useGlobalSetup().loadingState]).toEqual(['main', 'running'])
})

test('the Home Agent’s own page comes after its installation', async () => {
  const wizard = open({ ...all, 'home-agent-backend': 'notInstalled' }, { productMode: 'studio' })
  standIn({ homeAgent: { channelPrefs: {} } })
  await wizard.openHomeAgentSetup()
  // Read before the commit: with the component not installed, the request stays on the main page
  // and its own page has to wait.
  const { wizardPage } = wizard
  await wizard.toggleBackend('comfyui-backend', false)
  await wizard.commitAndInstall()
  expect([wizardPage, installer.done, wizard.wizardPage]).toEqual([
    'main',
    ['install home-agent-backend', 'start home-agent-backend'],
    'homeAgentSetup',
  ])
})

// In both cases the window still shows the wizard at the end; what differs is whether the restart
// is asked for. An answer of null means that nothing was saved, so there must be no restart.
test.each<[string, { success: true; enteredDemoMode: boolean } | null, number]>([
  ['restarts the application into it', { success: true, enteredDemoMode: true }, 1],
  ['keeps the wizard open when it can not be saved', null, 0],
])('Shared Use waits for a passcode and for the way out, which %s', async (_, answer, restarts) => {
  const wizard = open(all, { productMode: 'studio' })
  const saveConfig = vi.fn(async () => answer)
  const restartIntoDemoMode = vi.fn(async () => {})
  pretend(useDemoMode(), { saveConfig, restartIntoDemoMode })
  await wizard.openWizard()
  wizard.toggleDemoMode(true)
  // The switch alone only opens the page. Shared Use counts as enabled once that page has handed
  // over a passcode.
  expect([wizard.wizardPage, wizard.demoModeView.enabled]).toEqual(['demoModeSetup', false])
  wizard.applyDemoModeSetup({ passcodeHash: 'hash', resetInSeconds: 60, options: SharedUseOptionsSchema.parse({}) })
  expect([wizard.wizardPage, wizard.demoModeView.enabled]).toEqual(['main', true])
  // Only closing the wizard saves what was chosen; until then it is a draft.
  await wizard.closeWizard()
  expect(saveConfig).toHaveBeenCalledWith(
    expect.objectContaining({ isDemoModeEnabled: true, demoModePasscode: 'hash', demoModeResetInSeconds: 60 }),
  )
  expect([useGlobalSetup().loadingState, restartIntoDemoMode.mock.calls.length]).toEqual(['setupWizard', restarts])
})

test('Shared Use that is chosen and given up doesn’t come back when set-up is left later', async () => {
  const wizard = open(all, { productMode: 'studio' })
  const saveConfig = vi.fn(async () => null)
  pretend(useDemoMode(), { saveConfig })
  await wizard.openWizard()
  wizard.applyDemoModeSetup({ passcodeHash: 'hash', resetInSeconds: 60, options: SharedUseOptionsSchema.parse({}) })
  // Dismissing drops the draft, so the later close has nothing to save.
  await wizard.dismiss()
  await wizard.closeWizard()
  expect(saveConfig).not.toHaveBeenCalled()
})
