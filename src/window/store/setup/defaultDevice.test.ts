/*
 * Checks how the preferred GPU is found among a backend's devices, how set-up offers and
 * preselects it, and how a commit passes it on to chat presets and backends. The matching is
 * tested directly. The other tests first open a chat window with a scripted host, because the
 * stores they use afterwards depend on it.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { getActivePinia } from 'pinia'
import { expect, test } from 'vitest'
import type { InferenceDevice } from '../../../common/types/services.ts'
import type { PreferredDevice } from '../../../common/types/settings.ts'
import { chatPreset } from '../../testing/presets.ts'
import { service } from '../../testing/services.ts'
import DefaultDevice from '../../views/setup/DefaultDevice.vue'
import { openChatWindow } from '../chat/testing.ts'
import { useProductMode } from '../productMode.ts'
import { matchDevice } from './defaultDevice.ts'
import { useSetupWizard } from './setupWizard.ts'

/**
 * Two cards share a name, so only the UUID tells them apart. The processor comes first, so a
 * fallback to the first device can't pass for a fallback to the first GPU.
 */
const devices: InferenceDevice[] = [
  { id: 'CPU', name: 'Processor', selected: true },
  { id: 'GPU0', name: 'Card', selected: false, uuid: 'a' },
  { id: 'GPU1', name: 'Card', selected: false, uuid: 'b' },
]
const card: PreferredDevice = { name: 'Card', gpuDeviceId: null }

// Each case gets one step further down the order of matching. "Big Processor X" equals no name but
// overlaps with "Processor", which gives CPU; "Unheard of" fits none, so the first id containing
// GPU wins.
test.each<[string, PreferredDevice, string | undefined]>([
  ['its UUID', { ...card, uuid: 'b' }, 'GPU1'],
  ['its name', card, 'GPU0'],
  ['a part of its name', { ...card, name: 'Big Processor X' }, 'CPU'],
  ['being a GPU', { ...card, name: 'Unheard of' }, 'GPU0'],
])('a backend knows the chosen GPU by %s', (_, preferred, expected) => {
  expect(matchDevice(devices, preferred)?.id).toBe(expected)
})

test('the best GPU comes first, two of one name stay apart, and one that is gone is replaced', async () => {
  await openChatWindow({
    answers: { getLocalSettings: () => ({ preferredDevice: { name: 'Sold', gpuDeviceId: null } }) as never },
  })
  // Name and gpuDeviceId are equal for all three and there is no UUID, so the keys differ by the
  // device number alone.
  const detected = (device: string, category: 'igpu' | 'dgpu') => ({
    device,
    name: 'Card',
    gpuDeviceId: '0x1',
    category,
  })
  // The options are computed from this, so it has to be there before the pending device is
  // initialised. The integrated GPU stands first to show that sorting moves it.
  useProductMode().hardwareRecommendation = {
    success: true,
    recommendedMode: 'studio',
    isEarned: true,
    hasVoriduGpu: false,
    modeCatalog: [],
    detectedDevices: [detected('0', 'igpu'), detected('1', 'dgpu'), detected('2', 'dgpu')],
  }
  const wizard = useSetupWizard()
  await wizard.initPendingPreferredDevice()
  // Dedicated GPUs come first and keep their detected order. The stored device has the key
  // gpu:Sold, which isn't offered, so the first option takes its place.
  expect(wizard.preferredDeviceOptions.map(({ key }) => key)).toEqual(['gpu:1', 'gpu:2', 'gpu:0'])
  expect(wizard.pendingPreferredDevice?.instanceId).toBe('1')

  const view = mount(DefaultDevice, { attachTo: document.body, global: { plugins: [getActivePinia()!] } })
  await view.get('button').trigger('click')
  await flushPromises()
  // The entries are sought in the whole document, not only inside the mounted view.
  const entries = [...document.querySelectorAll('[role=menuitemradio]')].map(({ textContent }) => textContent)
  expect([view.get('button').text(), ...entries].map((entry) => entry?.replace('Card', ''))).toEqual([
    'Dedicated GPU',
    'Dedicated GPU',
    'Dedicated GPU',
    'Integrated GPU',
  ])
  // The view was attached to the document's body and would otherwise stay there for later tests.
  view.unmount()
})

test('on request every chat preset and every chat backend moves to the chosen GPU, and what runs is started anew', async () => {
  const { host, chat, backends } = await openChatWindow({
    presets: [
      chatPreset('Assistant', { backends: ['llamaCPP', 'karvex'] }),
      chatPreset('Far', { backends: ['cloud'] }),
    ],
    services: [service('llamacpp-backend', { devices, status: 'stopped' }), service('karvex-backend', { devices })],
    answers: { startService: () => 'running', stopService: () => 'stopped' },
  })
  // The scripted host reports the new selection back as a service event, which is how the window's
  // device list learns of it.
  host.answer({
    selectDevice(name, id) {
      const known = backends.info.find(({ serviceName }) => serviceName === name)!
      host.emit({
        type: 'service',
        info: { ...known, devices: devices.map((device) => ({ ...device, selected: device.id === id })) },
      })
    },
  })
  await useSetupWizard().overwritePresetDeviceSelections({ ...card, uuid: 'b' })
  await flushPromises()
  expect(chat.settingsPerPreset).toMatchObject({ Assistant: { selectedDeviceId: 'GPU1', selectedDeviceUuid: 'b' } })
  // A preset with only the cloud backend has no service to match a device for, so no settings are
  // created for it.
  expect(chat.settingsPerPreset.Far).toBeUndefined()
  expect(host.callsOf('selectDevice').slice(-2)).toEqual([
    ['llamacpp-backend', 'GPU1'],
    ['karvex-backend', 'GPU1'],
  ])
  // The stopped llama.cpp service gets its new device without being started.
  expect([host.callsOf('stopService'), host.callsOf('startService')]).toEqual([
    [['karvex-backend']],
    [['karvex-backend']],
  ])
})

test('a variant keeps the backend that was chosen for it, also when its preset has a device already', async () => {
  // "Card" is GPU0 for one backend and GPU.7 for the other, so the saved id reveals whose list was
  // searched.
  const { chat, presets } = await openChatWindow({
    presets: [
      chatPreset('Assistant'),
      chatPreset('Poet', { backends: ['llamaCPP', 'karvex'], variants: [{ name: 'long', overrides: {} }] }),
    ],
    services: [
      service('llamacpp-backend', { devices, status: 'stopped' }),
      service('karvex-backend', { devices: [{ id: 'GPU.7', name: 'Card', selected: true }] }),
    ],
  })
  presets.setActiveVariant('Poet', 'long')
  // The preset's own entry holds a device but no backend. If the variant's entry were ignored, the
  // first backend, llamaCPP, would be taken and GPU0 saved.
  Object.assign(chat.settingsPerPreset, { Poet: { selectedDeviceId: 'GPU0' }, 'Poet:long': { backend: 'karvex' } })
  await useSetupWizard().overwritePresetDeviceSelections(card)
  expect(chat.settingsPerPreset['Poet:long']).toMatchObject({ backend: 'karvex', selectedDeviceId: 'GPU.7' })
})
