/*
 * Checks the options of a component, from the plain rules for versions and forms up to the mounted
 * menus. The rule tests call the functions directly, the one on parameters with a fresh store. The
 * menu tests put a fake installer behind the host, mount a view, choose an entry and, except where
 * an installation interrupts, confirm the question. Then they look at the document, the store or
 * the installer's list of steps. As they search the whole document, each of them unmounts its view
 * at the end, or the next could find its remains.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import type { BackendServiceName } from '../../../../common/types/services.ts'
import type { BackendVersion } from '../../../store/backends/launchSettings.ts'
import { useBackendServices } from '../../../store/backendServices.ts'
import { useSetupWizard } from '../../../store/setup/setupWizard.ts'
import { toast } from '../../../store/toast.ts'
import { freshWindow } from '../../../testing/freshWindow.ts'
import { fakeInstaller } from '../../../testing/installer.ts'
import { service } from '../../../testing/services.ts'
import BackendOptions from './BackendOptions.vue'
import { applyForm, checkForm, readForm, type TunableBackend } from './launchForm.ts'
import TrevaneNimbrelOptions from './TrevaneNimbrelOptions.vue'
import { versionAction, wantedVersion } from './versions.ts'

/**
 * "2026.4.0/abc123" gives a version and a tag; without a slash the tag is absent, not empty.
 */
const version = (text: string): BackendVersion => {
  const [number = '', releaseTag] = text.split('/')
  return { version: number, ...(releaseTag && { releaseTag }) }
}

// "v1.2" and "v1.2.0" differ as text, so the target is wanted, but they rank equal, which makes it
// a change. The model server's fourth part is cut off before comparing, so 2026.4.0.1 already is
// 2026.4.0. Its tag counts; that of llama.cpp doesn't.
test.each<[BackendServiceName, string, string, string | undefined]>([
  ['llamacpp-backend', 'b6048', 'b10666', 'update'],
  ['llamacpp-backend', 'b10666', 'b6048', 'downgrade'],
  ['llamacpp-backend', 'b6048', 'b6048/tag', undefined],
  ['comfyui-backend', 'v1.2', 'v1.2.0', 'change'],
  ['karvex-backend', '2026.4.0.1', '2026.4.0', undefined],
  ['karvex-backend', '2026.4.0', '2026.4.0/abc123', 'change'],
  ['ai-backend', '1.0.0', '2.0.0', undefined],
])('%s from %s to %s is: %s', (backend, installed, target, expected) => {
  const versions = { installed: version(installed), target: version(target) }
  const wanted = wantedVersion(backend, versions)
  // Where nothing is wanted, the undefined passes through and no action is worked out.
  expect(wanted && versionAction(backend, versions.installed, wanted)).toBe(expected)
})

// A commit has to be in lower case, which is why "ABC1234" fails.
test.each<[TunableBackend, string, string, boolean]>([
  ['comfyui-backend', 'v1.0.0', '', true],
  ['comfyui-backend', 'abc1234', '', true],
  ['comfyui-backend', 'ABC1234', '', false],
  ['comfyui-backend', '1.0.0', '', false],
  ['llamacpp-backend', 'b6048', 'not looked at', true],
  ['llamacpp-backend', '6048', '', false],
  ['karvex-backend', '2026.1.0.3', 'abc123', true],
  ['karvex-backend', '2026.1', '', false],
  ['karvex-backend', '2026.1.0', 'xyz', false],
])('%s takes the version "%s" with the tag "%s": %s', (backend, text, releaseTag, accepted) => {
  const problems = checkForm(backend, { version: text, releaseTag, parameters: '', kvCacheU4: false })
  expect(Object.keys(problems).length === 0).toBe(accepted)
})

test('parameters like the default follow later defaults, all others are kept as typed', () => {
  freshWindow()
  const backends = useBackendServices()
  backends.llamaCppDefaultParameters = '--fast'
  const form = readForm('llamacpp-backend', backends)
  expect(form.parameters).toBe('--fast')
  // The line that gets stored comes first, so that the next round has to set it back to null and
  // not just leave it so.
  for (const [typed, stored] of [
    ['--fast ', '--fast '],
    ['--fast', null],
    ['', null],
  ] as const) {
    applyForm('llamacpp-backend', { ...form, version: 'b1', parameters: typed }, backends)
    expect([backends.llamaCppParameters, backends.versionState['llamacpp-backend'].uiOverride]).toEqual([
      stored,
      { version: 'b1' },
    ])
  }
})

/**
 * The whole text has to match. If nothing does, the click throws and the test ends there. Entry
 * and button can both read "Uninstall", so the selector has to tell menu and question apart.
 */
async function press(selector: string, text: string) {
  const found = [...document.querySelectorAll<HTMLElement>(selector)].find((element) => element.textContent === text)
  found!.click()
  await flushPromises()
}

test('a question that an installation has taken away doesn’t come back after it', async () => {
  const installer = fakeInstaller({ 'llamacpp-backend': 'running' })
  const host = freshWindow(installer.answers)
  const options = mount(BackendOptions, { props: { backend: 'llamacpp-backend' }, attachTo: document.body })
  await flushPromises()
  await options.get('button').trigger('click')
  const entries = [...document.querySelectorAll<HTMLElement>('[role=menuitem]')]
  entries.find(({ textContent }) => textContent === 'Reinstall')!.click()
  await flushPromises()
  // Asked after each step: that no question is open at the end would also hold if none had ever
  // been opened.
  const asks = () => document.querySelector('[role=alertdialog]') !== null
  const seen = [asks()]
  for (const status of ['installing', 'running'] as const) {
    // The installer isn't connected to this host, so the states of the installation are sent by
    // hand.
    host.emit({ type: 'service', info: service('llamacpp-backend', { status, isSetUp: true }) })
    await flushPromises()
    seen.push(asks())
  }
  expect(seen).toEqual([true, false, false])
  options.unmount()
})

test('a service that can’t be reinstalled goes on as it was, and the user learns of it', async () => {
  // Stands in for the real message and returns an object with hide, as a caller may want to close
  // it.
  const told = vi.spyOn(toast, 'error').mockReturnValue({ hide: () => {} })
  const installer = fakeInstaller({ 'ai-backend': 'running' })
  installer.connect(freshWindow(installer.answers))
  await useBackendServices().hydrateFromMain()
  // Broken after the store has loaded the running service, so that it is the reinstallation that
  // fails.
  installer.broken.add('ai-backend')
  const options = mount(BackendOptions, { props: { backend: 'ai-backend' }, attachTo: document.body })
  await flushPromises()
  await options.get('[aria-label="Core Services options"]').trigger('click')
  await press('[role=menuitem]', 'Reinstall')
  await press('[role=alertdialog] button', 'Continue')
  // Comparing all calls also proves that the user is told once, not twice.
  expect([useBackendServices().find('ai-backend')?.status, told.mock.calls]).toEqual([
    'running',
    [['Core Services: Setup failed']],
  ])
  options.unmount()
})

test('a component that is uninstalled is gone, and stays away until it is switched on again', async () => {
  const installer = fakeInstaller({ 'ai-backend': 'running', 'whisper-backend': 'stopped' })
  // Comes after the installer's own answers and so replaces theirs. It notes the removal in the
  // same list as the other steps.
  const host = freshWindow({ ...installer.answers, uninstall: (name) => void installer.done.push(`remove ${name}`) })
  installer.connect(host)
  await useBackendServices().hydrateFromMain()
  const wizard = useSetupWizard()
  // Fills the selection first; that the component is missing from it later is meant to be the work
  // of the uninstallation.
  wizard.seedInstallSelection()
  const options = mount(BackendOptions, { props: { backend: 'whisper-backend' }, attachTo: document.body })
  await options.get('button').trigger('click')
  await press('[role=menuitem]', 'Uninstall')
  await press('[role=alertdialog] button', 'Uninstall')
  expect([installer.done, wizard.installSelection.has('whisper-backend')]).toEqual([['remove whisper-backend'], false])
  options.unmount()
})

test('the build for the partner’s drive is removed, installed anew and started', async () => {
  const installer = fakeInstaller({ 'llamacpp-backend': 'running' })
  const host = freshWindow({ ...installer.answers, uninstall: (name) => void installer.done.push(`remove ${name}`) })
  installer.connect(host)
  await flushPromises()
  const options = mount(TrevaneNimbrelOptions, { attachTo: document.body })
  await options.get('button').trigger('click')
  await press('[role=menuitem]', 'Reinstall')
  await press('[role=alertdialog] button', 'Continue')
  // The order is part of the check: the old build has to be gone before the new one is installed,
  // and the start comes last.
  expect(installer.done).toEqual(['remove llamacpp-backend', 'install llamacpp-backend', 'start llamacpp-backend'])
  options.unmount()
})
