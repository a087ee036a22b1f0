/*
 * Runs the repair of saved chat choices against one imagined machine, which each case changes in a
 * few fields. The backend is settled first, because the device and the model are then looked up
 * for that backend.
 */
import { expect, test } from 'vitest'
import { repairChatSettings, type ChatSettingsAvailability, type SavedChatSettings } from './settingsRepair.ts'

/**
 * `only-gguf` is preferred for `karvex` but exists only with the type `llamaCPP`, so a case that
 * falls back to `karvex` without a saved model ends with none.
 */
const machine: ChatSettingsAvailability = {
  presetBackends: ['llamaCPP', 'karvex'],
  presetPreferredModels: { llamaCPP: 'big', karvex: 'only-gguf' },
  cloudEnabled: false,
  runningBackends: [],
  installedBackends: [],
  devices: (backend) =>
    backend === 'llamaCPP' ? [{ id: 'CPU' }, { id: 'GPU.0', uuid: 'u1' }, { id: 'GPU.1', uuid: 'u2' }] : [],
  models: [
    { name: 'big', type: 'llamaCPP' },
    { name: 'only-gguf', type: 'llamaCPP' },
    { name: 'int4', type: 'karvex' },
  ],
}

/**
 * What an empty save gives: the first preset backend, as none runs or is installed, then the first
 * device with GPU in its id, passing over the CPU, and the preferred model.
 */
const usual = { backend: 'llamaCPP', deviceId: 'GPU.0', model: 'big' }

// A known uuid outweighs the saved id: `u2` moves the choice from `GPU.0` to `GPU.1`. An unknown
// one falls back to the id.
test.each<[string, SavedChatSettings, Partial<ChatSettingsAvailability>, object]>([
  ['nothing was stored', {}, {}, usual],
  ['the cloud is off', { backend: 'cloud' }, {}, usual],
  ['another backend runs', { backend: 'cloud' }, { runningBackends: ['karvex'] }, { backend: 'karvex' }],
  ['another one is installed, and none runs yet', {}, { installedBackends: ['karvex'] }, { backend: 'karvex' }],
  ['the cloud is on', { backend: 'cloud' }, { cloudEnabled: true }, { backend: 'cloud' }],
  [
    'the preset has a single backend',
    { backend: 'llamaCPP', model: 'int4' },
    { presetBackends: ['karvex'], runningBackends: ['llamaCPP'] },
    { backend: 'karvex', model: 'int4' },
  ],
  ['no backend is left', { backend: 'llamaCPP', deviceId: 'CPU', model: 'big' }, { presetBackends: [] }, {}],
  ['the devices were renumbered', { deviceId: 'GPU.0', deviceUuid: 'u2' }, {}, { ...usual, deviceId: 'GPU.1' }],
  ['the uuid is unknown', { deviceId: 'CPU', deviceUuid: 'u9' }, {}, { ...usual, deviceId: 'CPU' }],
  ['the device is gone', { deviceId: 'NPU' }, {}, { ...usual, deviceId: undefined }],
  ['the model was deleted', { model: 'gone' }, {}, { ...usual, model: undefined }],
])('the next best is taken when %s', (_, saved, change, repaired) => {
  // `toEqual` treats an undefined field like an absent one, so `{ backend: 'karvex' }` also
  // demands that no device or model was found.
  expect(repairChatSettings(saved, { ...machine, ...change })).toEqual(repaired)
})
