/*
 * Covers the app settings from several sides: taking back revoked permissions, restarting backends
 * for another model hub, and the lock on a Shared Use station. Each test fakes the host's answers
 * through `freshWindow`, fills the stores it needs and then works through mounted components or
 * calls `restartHubServices` directly. Where services are involved, the store has to be hydrated
 * from the host first, since the restart picks its backends from that list.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PermissionGrant } from '../../../../common/types/permissions.ts'
import type { BackendStatus } from '../../../../common/types/services.ts'
import { SharedUseOptionsSchema } from '../../../../common/types/settings.ts'
import { loadPart } from '../../../parts/loadParts.ts'
import { useBackendServices } from '../../../store/backendServices.ts'
import { useDialogStore } from '../../../store/dialog.ts'
import { usePermissionGrants } from '../../../store/settings/permissionGrants.ts'
import { toast } from '../../../store/toast.ts'
import { freshWindow } from '../../../testing/freshWindow.ts'
import { service } from '../../../testing/services.ts'
import DemoModeBlocker from '../../sharedUse/DemoModeBlocker.vue'
import HubSettings from './HubSettings.vue'
import { restartHubServices } from './restartHubServices.ts'
import SettingsBasic from './SettingsBasic.vue'
import SettingsPermissions from './SettingsPermissions.vue'

beforeEach(() => {
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
// Only the first test fakes the timers, but restoring them here keeps a failure in it from
// stalling the tests after it.
afterEach(() => void vi.useRealTimers())

const grant = (preset: string, createdAt: number): PermissionGrant => ({
  key: `vram-warning:${preset}`,
  origin: 'remember',
  createdAt,
})

test('revoked permissions can be brought back together for eight seconds', async () => {
  vi.useFakeTimers()
  freshWindow({
    'permissions:list': () => ({ success: true, grants: [grant('Video', 1), grant('Draft', 2)] }),
    'permissions:revoke': () => ({ success: true }),
    'permissions:restore': (previous) => ({ success: true, grant: previous }),
  })
  const grants = usePermissionGrants()
  await grants.refresh()
  const section = mount(SettingsPermissions)
  // Presses the first button whose text starts with the given words, so `Revoke` acts on the
  // topmost grant. A missing button makes the test fail.
  const press = async (text: string) => {
    await section
      .findAll('button')
      .find((button) => button.text().startsWith(text))!
      .trigger('click')
    await flushPromises()
  }
  await press('Remembered permissions')
  await press('Revoke')
  // The second revocation comes at 7 s and begins the eight seconds anew. At 14 s the notice is
  // therefore still there, and it counts both.
  await vi.advanceTimersByTimeAsync(7000)
  await press('Revoke')
  await vi.advanceTimersByTimeAsync(7000)
  expect(section.get('[role=status]').text()).toContain('Revoked: 2')
  await press('Undo')
  // Both grants return with their old times, the newest first: 2 before 1.
  expect(grants.list).toEqual([grant('Draft', 2), grant('Video', 1)])
  // This takes the topmost grant, Draft. Once the full eight seconds have passed, the notice is
  // gone and only Video is left.
  await press('Revoke')
  await vi.advanceTimersByTimeAsync(8000)
  expect([section.find('[role=status]').exists(), grants.list]).toEqual([false, [grant('Video', 1)]])
  section.unmount()
})

// Only `ai-backend` is started: llama.cpp isn't among the hub services, and ComfyUI isn't set up.
// When a stop fails, no start is tried, which is why the second row expects an empty list.
test.each<[string, BackendStatus, BackendStatus, string | undefined, string[]]>([
  ['all went well', 'stopped', 'running', undefined, ['ai-backend']],
  ['one does not stop', 'failed', 'running', 'SETTINGS_MODEL_HUGGINGFACE_STOP_FAILED', []],
  ['one does not start', 'stopped', 'failed', 'SETTINGS_MODEL_HUGGINGFACE_START_FAILED', ['ai-backend']],
])('another hub restarts what is installed and talks to it: %s', async (_, stop, start, expected, started) => {
  const host = freshWindow({
    getServices: () => [
      service('ai-backend'),
      service('llamacpp-backend'),
      service('comfyui-backend', { isSetUp: false, status: 'notInstalled' }),
    ],
    stopService: () => stop,
    startService: () => start,
  })
  await useBackendServices().hydrateFromMain()
  expect([await restartHubServices(), host.callsOf('startService').flat()]).toEqual([expected, started])
})

test('a service that still starts is stopped, too, before it gets the new hub', async () => {
  // A service in the middle of starting may already have read the old address, so it has to be
  // stopped like a running one.
  const host = freshWindow({
    getServices: () => [service('comfyui-backend', { status: 'starting' })],
    stopService: () => 'stopped',
    startService: () => 'running',
  })
  await useBackendServices().hydrateFromMain()
  await restartHubServices()
  expect(host.callsOf('stopService')).toEqual([['comfyui-backend']])
})

test('a mirror whose services didn’t start with it can be applied again', async () => {
  vi.spyOn(toast, 'error').mockImplementation(() => ({ hide: () => {} }))
  const host = freshWindow({
    getServices: () => [service('ai-backend')],
    stopService: () => 'stopped',
    startService: () => 'failed',
  })
  await useBackendServices().hydrateFromMain()
  vi.spyOn(useDialogStore(), 'requestConfirmation').mockResolvedValue(true)
  const panel = mount(HubSettings)
  await panel.findAll('input')[1]!.setValue('https://mirror.example')
  // The start fails on the first press. The address must not count as applied then, or the second
  // press would find nothing to do and `startService` would be called once instead of twice.
  for (const _ of ['', 'again']) {
    await panel
      .findAll('button')
      .find((button) => button.text() === 'Apply & Restart Backends')!
      .trigger('click')
    await flushPromises()
  }
  expect(host.callsOf('startService')).toHaveLength(2)
})

test('on a locked station settings answer a click with the reason, and take no keys', async () => {
  const show = vi.spyOn(toast, 'show').mockImplementation(() => ({ hide: () => {} }))
  freshWindow()
  globalThis.__ZMBX_SHARED_USE__ = SharedUseOptionsSchema.parse({})
  const blocker = mount(DemoModeBlocker, { slots: { default: '<input>' } })
  // An `inert` ancestor keeps the field from getting focus, and with it any keys. The click is
  // answered by a button outside the slot's content.
  expect(blocker.get('input').element.closest('[inert]')).not.toBeNull()
  await blocker.get('button').trigger('click')
  expect(show).toHaveBeenCalledWith('Clicking this feature is disabled during demo.')
})

test('on a locked station nothing in these settings can be changed but the look, whichever part it came from', async () => {
  freshWindow({
    'permissions:list': () => ({ success: true, grants: [] }),
    'webBrowser:getState': () => ({ isOpen: false, isVisible: false, currentUrl: '', title: '' }),
  })
  globalThis.__ZMBX_SHARED_USE__ = SharedUseOptionsSchema.parse({})
  // Loads the settings that the tools part adds, so that the lock is checked on them as well.
  await loadPart('tools')
  const panel = mount(SettingsBasic)
  await flushPromises()
  // Leaves out the buttons with the class `over`, which aren't settings themselves.
  const controls = panel.findAll('input, button:not(.over)')
  const isLocked = ({ element }: { element: Element }) => element.closest('[inert]') !== null
  // Proves that the part's controls were drawn. Without them the next check would pass and say
  // nothing about them.
  expect(panel.find('[aria-label="Search service"]').exists()).toBe(true)
  expect(controls.filter((control) => !isLocked(control)).map((control) => control.text())).toEqual(['Default'])
})
