/*
 * Mounts the selector for one backend in a fresh window and checks what its drop-down offers and
 * which service calls follow a choice. `open` puts a single service with the given status and
 * devices into the store, mounts the component, and returns the recording host together with the
 * inner drop-down. The tests read the list from that drop-down's props and choose by emitting its
 * `change` event, so no menu has to be opened.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { useBackendServices, type BackendServiceName } from '../../store/backendServices.ts'
import { useOpenChats } from '../../store/chat/openChats.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { service } from '../../testing/services.ts'
import { pretend, standIn } from '../../testing/standIns.ts'
import DropDownNew from '../widgets/menu/DropDownNew.vue'
import DeviceSelector from './DeviceSelector.vue'

/**
 * One GPU id is in capitals and the other isn't, so a prefix has to match without regard to case
 * to find both.
 */
const devices = [
  { id: 'GPU.0', name: 'Big', selected: false },
  { id: 'CPU', name: 'Processor', selected: true },
  { id: 'gpu.1', name: 'Small', selected: false },
]

function open(
  status: 'running' | 'stopped',
  props: object = {},
  listed = devices,
  backend: BackendServiceName = 'llamacpp-backend',
) {
  const host = freshWindow({
    selectDevice: () => undefined,
    stopService: () => 'stopped',
    startService: () => 'running',
  })
  useBackendServices().info = [service(backend, { status, devices: listed })]
  const selector = mount(DeviceSelector, {
    props: { backend, ...props },
    global: { plugins: [getActivePinia()!] },
  })
  return { host, list: selector.getComponent(DropDownNew) }
}

test('it offers the allowed devices, and shows none when the one in use is not among them', () => {
  // The prefix is trimmed before it is compared, and the empty entry is ignored. If it counted, it
  // would match every id and the processor would be listed, too.
  const { list } = open('stopped', { allowedDevicePrefixes: [' gpu ', ''] })
  expect([list.props('items').map(({ label }) => label), list.props('value')]).toEqual([
    ['GPU.0: Big', 'gpu.1: Small'],
    'CPU',
  ])
  // A list with nothing but blanks sets no limit, so all three devices are offered.
  expect(open('stopped', { allowedDevicePrefixes: [' '], nameOnly: true }).list.props('items')).toHaveLength(3)
})

test('a device that stands for all there is has only its name', () => {
  // With the id `*` the label is the bare name, not `*: CPU`.
  const { list } = open('stopped', {}, [{ id: '*', name: 'CPU', selected: true }])
  expect(list.props('items').map(({ label }) => label)).toEqual(['CPU'])
})

test('screen readers hear what the device is for, in the words of the row', () => {
  const names = [{}, { 'aria-label': 'Device' }].map((row) =>
    open('stopped', row).list.get('button').attributes('aria-label'),
  )
  expect(names).toEqual(['Inference Device: CPU: Processor', 'Device: CPU: Processor'])
})

// Picking the device already in use still sends `selectDevice`, but restarts nothing. The film
// that holds back a restart of ComfyUI doesn't hold back the speech backend.
test.each([
  ['a service that runs is started anew', 'llamacpp-backend', 'running', 'GPU.0', null, true],
  ['one at rest stays at rest', 'llamacpp-backend', 'stopped', 'GPU.0', null, false],
  ['the device in use unloads nothing', 'llamacpp-backend', 'running', 'CPU', null, false],
  ['an answer that is being written goes on', 'karvex-backend', 'running', 'GPU.0', 'chat', false],
  ['so does an agent', 'llamacpp-backend', 'running', 'GPU.0', 'agent', false],
  ['and a film that is being made', 'comfyui-backend', 'running', 'GPU.0', 'film', false],
  ['a voice moves only with a new start', 'qwen3-tts-backend', 'running', 'GPU.0', 'film', true],
] as const)('picking a device: %s', async (_, backend, status, device, working, startsAnew) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { host, list } = open(status, {}, devices, backend)
  pretend(useOpenChats(), { isAnswering: () => working === 'chat' })
  standIn({
    agentMode: { sessionTurns: working === 'agent' ? { s: { state: 'running' } } : {} },
    artifactRuns: { isAtWork: working === 'film' },
  })
  await flushPromises()
  // Calls made while mounting are dropped, so that only those after the choice are compared.
  host.calls.length = 0
  list.vm.$emit('change', device)
  await flushPromises()
  const steps: unknown[] = ['selectDevice', 'stopService', 'startService']
  // Order counts here: the choice has to reach the host before the service stops and starts.
  expect(host.calls.map(([channel]) => channel).filter((channel) => steps.includes(channel))).toEqual([
    'selectDevice',
    ...(startsAnew ? ['stopService', 'startService'] : []),
  ])
})
