/*
 * Runs the chat store against stored bags, presets, models and services, and checks which settings
 * become live and which are written back. A test opens a window through one helper, switches
 * presets with its activate function or changes the store directly, and then reads both the live
 * values and settingsPerPreset. Loading and saving hang on watchers, and a save is skipped while a
 * load is still settling, so a tick or flushed promises must pass between a change and the next
 * step. Later tests replace the helper's defaults to cover late services, migration from
 * localStorage, and sessions that keep settings of their own.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick, reactive, ref } from 'vue'
import { allToolsOff } from '../../../../common/lib/chat/tools/toolEnablement.ts'
import { laterStores } from '../../../parts/laterStores.ts'
import { chatPreset } from '../../../testing/presets.ts'
import { service } from '../../../testing/services.ts'
import { standIn } from '../../../testing/standIns.ts'
import { useBackendServices } from '../../backendServices.ts'
import { openChatWindow, type ChatWindowOptions } from '../testing.ts'
import { DEFAULT_SYSTEM_PROMPT, type SettingsBag } from './chatSettings.ts'
import type { SessionSettingsBinding } from './perSession.ts'

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}))
afterEach(() => void vi.restoreAllMocks())

/** With the presets' settings as the preferences file holds them. */
async function open(bags: Record<string, SettingsBag> = {}, options: ChatWindowOptions = {}) {
  // The options are spread last, so a test that passes presets or stored replaces that default
  // whole and loses Assistant and Writer, or the bags, unless it names them again.
  const opened = await openChatWindow({
    presets: [
      chatPreset('Assistant', { displayPriority: 9 }),
      chatPreset('Writer', {
        contextSize: 4096,
        maxNewTokens: 2048,
        temperature: 0.2,
        systemPrompt: 'Write.',
        requiresToolCalling: true,
        advancedMode: true,
        variants: [{ name: 'Short' }, { name: 'Long', overrides: { maxNewTokens: 9999 } }],
      }),
    ],
    stored: { textInference: { settingsPerPreset: bags } },
    ...options,
  })
  // The tick lets the load finish: until then the load counter is above 0, and a change made by
  // the test would be taken for one of the load's own writes and not be saved.
  async function activate(name: string, variant: string | null = null) {
    opened.chat.applyPresetToGlobals(name, variant)
    await nextTick()
  }
  return { ...opened, activate }
}

test('a preset without settings of its own brings what it declares; the rest stays, and loading stores nothing', async () => {
  const { chat, activate } = await open()
  Object.assign(chat, { maxTokens: 777, temperature: 1.2, contextSize: 2048 })
  await nextTick()
  // Long overrides the 2048 tokens of its preset with 9999, while context size, temperature and
  // prompt come from Writer itself.
  await activate('Writer', 'Long')
  const { contextSize, maxTokens, temperature, systemPrompt, zmbxToolsEnabled, metricsEnabled, settingsPerPreset } =
    chat
  expect({ contextSize, maxTokens, temperature, systemPrompt, zmbxToolsEnabled, metricsEnabled }).toEqual({
    contextSize: 4096,
    maxTokens: 9999,
    temperature: 0.2,
    systemPrompt: 'Write.',
    zmbxToolsEnabled: true,
    metricsEnabled: false,
  })
  // The load has written to the live settings and so set off the deep watcher, but save returns
  // while the counter is above 0. Otherwise a key Writer:Long would stand here too.
  expect(Object.keys(settingsPerPreset)).toEqual(['Assistant'])

  // The three numbers come back from the bag that was saved before the switch. The prompt wasn't
  // changed, so none was stored, and the preset's own one replaces 'Write.'.
  await activate('Assistant')
  expect([chat.maxTokens, chat.temperature, chat.contextSize, chat.systemPrompt]).toEqual([
    777,
    1.2,
    2048,
    DEFAULT_SYSTEM_PROMPT,
  ])
})

test('a preset that demands more of its model gets one that can do it, also while no picker is open', async () => {
  const model = (name: string, supportsVision: boolean) => ({
    name,
    type: 'llamaCPP',
    isPredefined: true,
    supportsVision,
  })
  const { chat, activate } = await open(
    {},
    {
      presets: [chatPreset('Assistant', { displayPriority: 9 }), chatPreset('Eyes', { requiresVision: true })],
      models: [model('blind', false), model('seeing', true)],
    },
  )
  // Read before the switch, because activeModel follows the store and would give the later model
  // in both places.
  const before = chat.activeModel
  await activate('Eyes')
  expect([before, chat.activeModel]).toEqual(['blind', 'seeing'])
})

test('every change goes to the preset and variant that is active, beside what other stores keep there', async () => {
  const { chat, activate } = await open({ 'Writer:Long': { agentCapabilities: ['media'] } })
  await activate('Writer', 'Long')
  chat.setBuiltinToolEnabled('browseWeb', false)
  chat.systemPrompt = 'Write much.'
  await nextTick()
  // Short has a key of its own, Writer:Short, so neither the tool switch nor the prompt of Long
  // shows up there.
  await activate('Writer', 'Short')
  expect([chat.isBuiltinToolEnabled('browseWeb'), chat.systemPrompt]).toEqual([true, 'Write.'])
  await activate('Writer', 'Long')
  expect([chat.isBuiltinToolEnabled('browseWeb'), chat.systemPrompt]).toEqual([false, 'Write much.'])
  // A save spreads the current bag over the stored one: agentCapabilities, which isn't among the
  // live settings, survives, and the unchanged 9999 is stored along with the rest. The device is
  // null rather than left out because its service is known but names none.
  expect(chat.settingsPerPreset['Writer:Long']).toMatchObject({
    agentCapabilities: ['media'],
    maxTokens: 9999,
    selectedDeviceId: null,
  })
})

test('a better prompt of a new version reaches whoever has changed other settings', async () => {
  const advanced = (systemPrompt: string) => ({ presets: [chatPreset('Writer', { systemPrompt, advancedMode: true })] })
  const earlier = await open({}, advanced('Write.'))
  earlier.chat.maxTokens = 777
  await nextTick()
  // A prompt equal to the preset's is saved as undefined, and the round trip through JSON drops
  // such a key, as writing to a file would. That leaves room for 'Write well.' in the second
  // window.
  const bags = JSON.parse(JSON.stringify(earlier.chat.settingsPerPreset)) as Record<string, SettingsBag>
  const { chat } = await open(bags, advanced('Write well.'))
  expect([chat.maxTokens, chat.systemPrompt]).toEqual([777, 'Write well.'])
})

test('a reset empties the stored settings until the next change', async () => {
  const { chat, activate } = await open({ 'Writer:Short': { maxTokens: 5 } })
  await activate('Writer', 'Short')
  expect(chat.maxTokens).toBe(5)
  // The bag is emptied first and loaded afterwards, so 5 gives way to the 2048 that Writer
  // declares. The load isn't saved back, which is why the bag is still empty a tick later.
  chat.resetActivePresetSettings()
  await nextTick()
  expect([chat.maxTokens, chat.settingsPerPreset['Writer:Short']]).toEqual([2048, {}])
})

// A row holds the title, the stored bag and the part of the live state it must lead to. In the
// first, 65536 is asked for and 32768 is used, yet the request keeps its 65536. In the last, the
// unusable temperature falls back to 0.7 while the 9 tokens beside it stay.
test.each<[string, SettingsBag, object]>([
  [
    'a size beyond the model is bounded, and still remembered',
    { requestedContextSize: 65536 },
    { contextSize: 32768, requestedContextSize: 65536 },
  ],
  [
    'a size from before requested sizes were kept',
    { contextSize: 4096 },
    { contextSize: 4096, requestedContextSize: 4096 },
  ],
  ['drafts out of range', { numAssistantTokens: 40 }, { numAssistantTokens: 16 }],
  [
    'drafts that are no number',
    { numAssistantTokens: 'many', reasoningEffort: 'endless' },
    { numAssistantTokens: 2, reasoningEffort: undefined },
  ],
  ['a backend that the preset lacks', { backend: 'karvex' }, { backend: 'llamaCPP' }],
  ['a damaged field costs only itself', { temperature: 'hot', maxTokens: 9 }, { temperature: 0.7, maxTokens: 9 }],
])("stored settings that can't be served are repaired: %s", async (_, bag, live) => {
  // Assistant is the active preset from the start, so opening the window is enough to load the
  // bag.
  const { chat } = await open({ Assistant: bag })
  expect(chat.$state).toMatchObject(live)
})

test('the engine that was just installed answers at once, and from the next start on also before it runs', async () => {
  const options = {
    presets: [chatPreset('Assistant', { backends: ['llamaCPP', 'karvex'] })],
    services: [
      service('llamacpp-backend', { isSetUp: false, status: 'notInstalled' }),
      service('karvex-backend', { isSetUp: false, status: 'installing' }),
    ],
  }
  const { chat, host } = await open({}, options)
  // While the engine in use isn't set up, save leaves the backend out of the bag. The 777 is
  // therefore stored without tying the preset to llamaCPP.
  chat.maxTokens = 777
  await nextTick()
  const installed = service('karvex-backend', { status: 'notYetStarted' })
  // The list of backends that are set up goes from empty to karvex while the live one still isn't
  // set up, and that makes the settings load again. The 777 comes back from the bag.
  host.emit({ type: 'service', info: installed })
  await nextTick()
  const next = await open({}, { ...options, services: [options.services[0]!, installed] })
  expect([chat.backend, chat.maxTokens, next.chat.backend]).toEqual(['karvex', 777, 'karvex'])
})

test('a device is found again after its backend has numbered the devices anew', async () => {
  const devices = [
    { id: 'GPU.0', name: 'One', uuid: 'u1', selected: true },
    { id: 'GPU.1', name: 'Two', uuid: 'u2', selected: false },
  ]
  // The stored id and uuid now point at different devices: GPU.0 is u1, and u2 has moved to GPU.1.
  // The uuid decides, so GPU.1 is requested.
  const { host, chat } = await open(
    { Assistant: { backend: 'llamaCPP', selectedDeviceId: 'GPU.0', selectedDeviceUuid: 'u2' } },
    { services: [service('llamacpp-backend', { devices })] },
  )
  expect(host.callsOf('selectDevice').at(-1)).toEqual(['llamacpp-backend', 'GPU.1'])
  // Plays the service's answer to the selection. The device in use changes from GPU.0 to GPU.1,
  // and the watcher on its id writes the new number into the bag.
  host.emit({
    type: 'service',
    info: service('llamacpp-backend', {
      devices: devices.map((device) => ({ ...device, selected: device.id === 'GPU.1' })),
    }),
  })
  await flushPromises()
  expect([chat.getCurrentDeviceName(), chat.settingsPerPreset.Assistant]).toEqual([
    'Two',
    expect.objectContaining({ selectedDeviceId: 'GPU.1' }),
  ])
})

test('a device that nobody has chosen is not stored, however often its service reports', async () => {
  // A function, so that a report brings new objects with equal values. The watcher compares id and
  // uuid, not the object, and therefore stays quiet at the second report.
  const info = () => service('llamacpp-backend', { devices: [{ id: '0', name: 'Auto select device', selected: true }] })
  const { host, chat } = await open({}, { services: [info()] })
  host.emit({ type: 'service', info: info() })
  await flushPromises()
  expect([chat.getCurrentDeviceName(), chat.settingsPerPreset]).toEqual(['Auto select device', {}])
})

test('what a preset prefers is found as soon as models and services are known', async () => {
  const preset = chatPreset('Assistant', { preferredModels: { llamaCPP: 'preferred' }, toolsEnabledByDefault: true })
  const { host, chat } = await open(
    { Assistant: { selectedDeviceId: 'GPU.1' } },
    { presets: [preset], models: [], services: [] },
  )
  expect([chat.activeModel, chat.zmbxToolsEnabled]).toEqual([undefined, true])
  // This saves while neither models nor services are known, so the bag is written without
  // selectedModels and device fields. Were they included, the stored GPU.1 would be overwritten
  // with null before it could be looked up.
  chat.temperature = 0.5
  await nextTick()

  const devices = [
    { id: 'GPU.0', name: 'One', selected: true },
    { id: 'GPU.1', name: 'Two', selected: false },
  ]
  const models = ['first', 'preferred'].map((name) => ({ name, type: 'llamaCPP', supportsToolCalling: true }))
  standIn({ models: { models, checkForChat: async () => [] } })
  // Models and services arrive within the same tick, so the watcher on both loads once and the
  // device is requested once. GPU.1 wins over the selected GPU.0 because it was stored, and the
  // second model wins over the first because the preset prefers it.
  useBackendServices().info = [service('llamacpp-backend', { devices })]
  await flushPromises()
  expect([chat.activeModel, host.callsOf('selectDevice'), chat.settingsPerPreset.Assistant]).toEqual([
    'preferred',
    [['llamacpp-backend', 'GPU.1']],
    expect.objectContaining({ temperature: 0.5, selectedDeviceId: 'GPU.1' }),
  ])
})

test('with the cloud switched off the next question stays on this computer', async () => {
  const cloudMode = reactive({ isFeatureEnabled: true })
  const presets = [chatPreset('Assistant', { backends: ['llamaCPP', 'cloud'] })]
  const { chat, conversations } = await open({}, { presets, others: { cloudMode } })
  chat.backend = 'cloud'
  await nextTick()
  // The bag still says cloud, as the choice was saved a tick earlier. The watcher on the cloud
  // switch loads the settings again, and that replaces the backend before a turn starts.
  cloudMode.isFeatureEnabled = false
  await nextTick()
  expect(chat.startTurn(conversations.activeKey).settings.backend).toBe('llamaCPP')
})

test('tools start switched off where the application is kept simple, and stay undecided before that is chosen', async () => {
  // Writer requires tool calling and would otherwise start with its tools on; the essentials mode
  // outweighs that.
  const essentials = await open({}, { answers: { getLocalSettings: () => ({ productMode: 'essentials' }) as never } })
  await essentials.activate('Writer')
  expect([essentials.chat.zmbxToolsEnabled, essentials.chat.builtinToolEnablement]).toEqual([false, allToolsOff()])

  const undecided = await open({}, { answers: { getLocalSettings: () => ({}) as never } })
  // Without a product mode, save drops the tool switches from the bag but keeps the other fields,
  // so of these two changes just the temperature is stored.
  undecided.chat.mcpToolsEnabled = true
  undecided.chat.temperature = 0.1
  await nextTick()
  expect(undecided.chat.settingsPerPreset.Assistant).toMatchObject({ temperature: 0.1 })
  expect(undecided.chat.settingsPerPreset.Assistant).not.toHaveProperty('mcpToolsEnabled')
})

test('what older versions kept moves into the presets once', async () => {
  const stored: Record<string, unknown> = {}
  const legacy = {
    temperature: 0.3,
    builtinToolEnablement: { comfyUI: false },
    settingsPerPreset: {
      'Game Maker': { maxTokens: 1 },
      Assistant: { maxTokens: 2 },
      Writer: { builtinToolEnablement: {} },
    },
  }
  const { chat, activate } = await open(
    {},
    {
      stored,
      // The old text has to be there before the window opens, since the store captures its legacy
      // fields while it is being set up.
      before: () => localStorage.setItem('textInference', JSON.stringify(legacy)),
      answers: {
        'preferences:migrate': (section, payload) => {
          stored[section] = payload
          return { success: true }
        },
      },
    },
  )
  // The bags reach the file as they were, with the old preset name: renaming and seeding come
  // after the preference has been initialised. The old top-level fields don't go along.
  expect(stored).toEqual({ textInference: { settingsPerPreset: legacy.settingsPerPreset } })
  // The old switches are added to bags that have no builtinToolEnablement. Writer has one, if an
  // empty one, and keeps it.
  expect(chat.settingsPerPreset).toEqual({
    'Dodo Rurid': { maxTokens: 1, builtinToolEnablement: { comfyUI: false } },
    Assistant: { maxTokens: 2, builtinToolEnablement: { comfyUI: false } },
    Writer: { builtinToolEnablement: {} },
  })
  // A preset that had nothing stored inherits the old switches when it first loads.
  await activate('Writer', 'Short')
  expect(chat.isBuiltinToolEnabled('comfyUI')).toBe(false)
  // The old map of tools and the bags are gone from localStorage, so a later start finds nothing
  // to migrate again.
  expect(Object.keys(JSON.parse(localStorage.getItem('textInference') ?? '{}')).sort()).toEqual([
    'backend',
    'contextSize',
    'maxTokens',
    'requestedContextSize',
    'screenshotWindow',
    'selectedModels',
    'temperature',
  ])
})

test("a model's recommended temperature is taken until the user chooses one", async () => {
  const inferenceDefaults = { thinking: { temperature: 1 }, instruct: { temperature: 0.6 } }
  const { chat, activate } = await open(
    {},
    {
      models: [{ name: 'thinker', type: 'llamaCPP', supportsThinkingToggle: true, inferenceDefaults }],
    },
  )
  const heard = [chat.temperature]
  // Thinking starts on and gives 1, and switching it off gives 0.6. After the user's 0.4,
  // switching it on again changes nothing; Writer then brings its declared 0.2.
  for (const change of [{ thinkingEnabled: false }, { temperature: 0.4 }, { thinkingEnabled: true }]) {
    Object.assign(chat, change)
    await nextTick()
    heard.push(chat.temperature)
  }
  await activate('Writer')
  expect([...heard, chat.temperature]).toEqual([1, 0.6, 0.4, 0.4, 0.2])
})

test('an adopted temperature is still known as one after a restart', async () => {
  const { chat } = await open(
    {},
    {
      models: [{ name: 'instructed', type: 'llamaCPP', inferenceDefaults: { temperature: 0.6 } }],
      // The stored 1 matches temperatureFromModel, which marks it as adopted and not chosen, so
      // the 0.6 of the present model may replace it.
      before: () => localStorage.setItem('textInference', JSON.stringify({ temperature: 1, temperatureFromModel: 1 })),
    },
  )
  expect(chat.temperature).toBe(0.6)
})

test('a session of the agent keeps its own settings, and the preset the others', async () => {
  let session: SettingsBag | null = null
  const isSent = ref(false)
  const binding: SessionSettingsBinding = {
    // Null tells the store that the session has no settings yet; it then fills the session from
    // the preset by calling save. Later the session's values lie over the preset's.
    load: (defaults) => session && { ...defaults, ...session },
    save: (bag) => void (session = bag),
    pinned: () => isSent.value,
    loaded: vi.fn(),
  }
  const { chat, activate } = await open(
    { Agent: { backend: 'llamaCPP', thinkingEnabled: false } },
    {
      presets: [chatPreset('Assistant', { displayPriority: 9 }), chatPreset('Agent', { agentPreset: true })],
    },
  )
  // Bound before Agent is activated, because the load asks the binding for the session's settings
  // and falls back to the preset alone without one.
  laterStores.sessionSettings = binding
  await activate('Agent')
  expect([chat.sessionSettingsPinned, session]).toEqual([
    false,
    expect.objectContaining({ backend: 'llamaCPP', thinkingEnabled: false }),
  ])

  // A save goes two ways here: the session gets the whole bag, the preset a bag without the keys
  // that belong to sessions. So thinkingEnabled stays false in the preset, while the temperature
  // reaches it.
  chat.thinkingEnabled = true
  chat.temperature = 0.9
  await nextTick()
  expect([session, chat.settingsPerPreset.Agent]).toEqual([
    expect.objectContaining({ thinkingEnabled: true }),
    expect.objectContaining({ thinkingEnabled: false, temperature: 0.9 }),
  ])

  // What a sent session stored stays, whatever the preset allows.
  isSent.value = true
  // The session is a plain variable that no watcher follows, so the load must be called by hand.
  // As the session is pinned, the load reports through loaded instead of saving over it.
  session = { backend: 'cloud' }
  chat.loadSettingsForActivePreset()
  expect([chat.backend, chat.sessionSettingsPinned]).toEqual(['cloud', true])
  expect(binding.loaded).toHaveBeenCalledWith(expect.objectContaining({ backend: 'cloud' }), 'llamaCPP')
})

test('stored session settings resolve without touching the live ones', async () => {
  const devices = [
    { id: 'CPU', name: 'Chip', selected: true },
    { id: 'GPU.0', name: 'Card', uuid: 'u1', selected: false },
  ]
  const { chat } = await open(
    { Agent: { temperature: 0.1 } },
    {
      services: [service('llamacpp-backend', { baseUrl: 'http://llama', devices })],
      models: [
        { name: 'first', type: 'llamaCPP' },
        { name: 'own', type: 'llamaCPP', maxContextSize: 4096 },
      ],
    },
  )
  // A copy, since comparing the live object with itself at the end would prove nothing.
  const before = { ...chat.selectedModels }
  // The requested 65536 is cut to the model's 4096, and the unknown device id is resolved through
  // uuid u1 to Card. The session names no temperature, so the 0.1 in Agent's bag counts.
  const { inference, tools } = chat.inferenceForSettings('Agent', {
    backend: 'llamaCPP',
    model: 'own',
    contextSize: 65536,
    device: { id: 'gone', uuid: 'u1' },
    toolDelegationEnabled: false,
    builtinToolPresetEnablement: { 'Wan Video': false },
  })
  expect({
    ...tools,
    model: inference.activeModel,
    size: inference.contextSize,
    device: inference.getCurrentDeviceName(),
    temperature: inference.temperature,
  }).toEqual({
    toolDelegationEnabled: false,
    builtinToolEnablement: {},
    builtinToolPresetEnablement: { 'Wan Video': false },
    builtinToolDefaultPresets: {},
    model: 'own',
    size: 4096,
    device: 'Card',
    temperature: 0.1,
  })
  // The window itself still has its earlier model choices and runs on Chip, the device its service
  // reports as selected.
  expect([chat.selectedModels, chat.getCurrentDeviceName()]).toEqual([before, 'Chip'])
})
