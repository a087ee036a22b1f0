/*
 * These tests follow a session's settings from the live bag into the session, through a later
 * load, and up to the check whether the application can still serve them. The first ones convert
 * and merge plain objects, including a round trip through the settings store's own converter. The
 * later ones compare whole set-ups and run a table of stored settings against one shared picture
 * of what is available, which single rows override in part.
 */
import { expect, test } from 'vitest'
import type { AgentSessionSettings } from '../../../common/types/agent.ts'
import { sessionSettingsToBag } from '../../store/chat/settings/perSession.ts'
import {
  fillMissingSessionSettings,
  keepUneditedSettings,
  sameAgentSetup,
  sessionSettingsFromBag,
  updateSessionSettingsFromBag,
} from './sessionSettings.ts'
import {
  describeSettingsProblems,
  sessionSettingsProblems,
  type SessionSettingsAvailability,
} from './settingsProblems.ts'

test('a session takes its own choices out of the live settings, and they come back the same', () => {
  // The requested context size, 65536, wins over the current 16384. The temperature isn't a
  // session setting and is left behind.
  const bag = {
    backend: 'cloud',
    selectedModels: { cloud: 'big', llamaCPP: 'small' },
    selectedEmbeddingModels: { karvex: 'embed' },
    contextSize: 16384,
    requestedContextSize: 65536,
    selectedDeviceId: 'gpu',
    thinkingEnabled: false,
    builtinToolEnablement: { media: false },
    cloudProviderId: 'here',
    temperature: 0.2,
  }
  // Under a cloud backend no embedding backend can be inferred, so it is passed in; without it the
  // embedding model would be missing from the result.
  const settings = sessionSettingsFromBag(bag, 'karvex')
  expect(settings).toEqual({
    backend: 'cloud',
    model: 'big',
    device: { id: 'gpu', uuid: null },
    embeddingModel: 'embed',
    contextSize: 65536,
    thinkingEnabled: false,
    builtinToolEnablement: { media: false },
    cloudProviderId: 'here',
  })
  expect(sessionSettingsFromBag(sessionSettingsToBag(settings, {}, 'karvex'), 'karvex')).toEqual(settings)
  // With no map of models there is nothing to choose from, and an unset field is left out
  // altogether instead of being stored as undefined.
  expect(sessionSettingsFromBag({ ...bag, backend: 'other', selectedModels: null })).not.toHaveProperty('model')
})

test('what the live settings no longer say goes; what they never hold stays', () => {
  const current = { backend: 'llamaCPP', model: 'small', capabilities: ['web'] } as const
  // A null choice isn't a string and counts as unset. The old model 'small' goes because it
  // belongs to the fields taken from the bag, while capabilities don't and so remain.
  const bag = { backend: 'karvex', selectedModels: { karvex: null } }
  expect(updateSessionSettingsFromBag({ ...current, capabilities: ['web'] }, bag)).toEqual({
    backend: 'karvex',
    capabilities: ['web'],
  })
})

test('an old session is filled up, but never with a model of another backend', () => {
  const defaults = { backend: 'llamaCPP', model: 'small', thinkingEnabled: false } as const
  // The backends differ, so the default model is passed over, but the thinking switch doesn't
  // depend on a backend and is filled in.
  expect(fillMissingSessionSettings({ backend: 'karvex' }, defaults)).toEqual({
    settings: { backend: 'karvex', thinkingEnabled: false },
    changed: true,
  })
  // A session without a backend takes the default one, so the model that belongs to it may come
  // along.
  expect(fillMissingSessionSettings({}, defaults).settings).toEqual(defaults)
  const whole: AgentSessionSettings = { ...defaults, thinkingEnabled: true }
  expect(fillMissingSessionSettings(whole, defaults)).toEqual({ settings: whole, changed: false })
})

test('a model put in place of a lost one is stored only when the user chooses it', () => {
  const stored: AgentSessionSettings = { model: 'lost', thinkingEnabled: true }
  const loaded: AgentSessionSettings = { model: 'stand-in', thinkingEnabled: true }
  // Only the thinking switch differs from the baseline, so the model goes back to the stored
  // 'lost' instead of the replacement.
  const thinkingOff = keepUneditedSettings(stored, { ...loaded, thinkingEnabled: false }, loaded)
  expect(thinkingOff.settings).toEqual({ model: 'lost', thinkingEnabled: false })
  // Thinking is back at its baseline value here, but it was edited before. Without the edited set
  // passed on, the stored false would return in place of true.
  const chosen = keepUneditedSettings(thinkingOff.settings, { ...loaded, model: 'new' }, loaded, thinkingOff.edited)
  expect(chosen.settings).toEqual({ model: 'new', thinkingEnabled: true })
  // The user has gone back to the replacement itself. It equals the baseline, yet the model is
  // marked as edited, so it is stored this time.
  const back = keepUneditedSettings(chosen.settings, loaded, loaded, chosen.edited)
  expect(back.settings.model).toBe('stand-in')
})

test('set-ups are compared by what they do', () => {
  // Each step gets a fresh random id, so set-ups can only compare equal if ids are ignored.
  const step = (prompt: string) => ({ id: crypto.randomUUID(), prompt })
  const setup = {
    workspaceDir: '/a',
    settings: { model: 'm', backend: 'karvex' } as const,
    steps: [step('one'), step('two')],
  }
  // The same set-up in another form: keys in another order, an undefined device, a padded prompt
  // and a blank step.
  const same = {
    ...setup,
    settings: { backend: 'karvex', model: 'm', device: undefined } as const,
    steps: [step(' one'), step(' '), step('two')],
  }
  expect(sameAgentSetup(setup, same)).toBe(true)
  expect(sameAgentSetup(setup, { ...setup, steps: setup.steps.toReversed() })).toBe(false)
  // An empty list of capabilities isn't the same as none stored, so the two set-ups differ.
  expect(sameAgentSetup(setup, { ...setup, settings: { ...setup.settings, capabilities: [] } })).toBe(false)
})

const available: SessionSettingsAvailability = {
  models: [
    { name: 'small', type: 'llamaCPP' },
    { name: 'int4', type: 'karvex' },
  ],
  embeddingModels: [{ name: 'embed', type: 'llamaCPP' }],
  services: [
    { backend: 'llamaCPP', isSetUp: true, devices: [{ id: 'gpu1', uuid: 'same' }] },
    { backend: 'karvex', isSetUp: false, devices: [] },
  ],
  cloudEnabled: true,
  cloudProviders: [
    { id: 'here', models: ['big'] },
    { id: 'unread', models: [] },
  ],
  mcpServerIds: ['weather'],
  embeddingBackend: 'llamaCPP',
}

// The model 'int4' exists, but only for karvex, so it is gone for llamaCPP. The device gpu0 is
// found as gpu1 through its uuid. In the last row nothing is listed yet, so not one of the unknown
// names is reported.
test.each<{ settings: AgentSessionSettings; problems: string[]; where?: Partial<SessionSettingsAvailability> }>([
  {
    settings: {
      backend: 'llamaCPP',
      model: 'small',
      device: { id: 'gpu1' },
      capabilities: ['rag', 'mcp:weather'],
      embeddingModel: 'embed',
    },
    problems: [],
  },
  { settings: { backend: 'llamaCPP', model: 'int4' }, problems: ['model int4'] },
  { settings: { backend: 'llamaCPP', device: { id: 'gpu0', uuid: 'same' } }, problems: [] },
  { settings: { backend: 'llamaCPP', device: { id: 'gpu0' } }, problems: ['device gpu0'] },
  { settings: { backend: 'karvex' }, problems: ['backend karvex'] },
  { settings: { backend: 'cloud', cloudProviderId: 'gone' }, problems: ['cloudProvider gone'] },
  { settings: { backend: 'cloud', cloudProviderId: 'here', model: 'old' }, problems: ['model old'] },
  { settings: { backend: 'cloud', cloudProviderId: 'unread', model: 'old' }, problems: [] },
  {
    settings: { backend: 'cloud', cloudProviderId: 'gone' },
    where: { cloudEnabled: false },
    problems: ['backend cloud'],
  },
  { settings: { capabilities: ['mcp:removed', 'web'] }, problems: ['mcpServer removed'] },
  { settings: { capabilities: ['rag'], embeddingModel: 'old' }, problems: ['embeddingModel old'] },
  { settings: { capabilities: [], embeddingModel: 'old' }, problems: [] },
  {
    settings: {
      backend: 'llamaCPP',
      model: 'x',
      device: { id: 'x' },
      capabilities: ['rag', 'mcp:x'],
      embeddingModel: 'x',
    },
    where: {
      models: [],
      embeddingModels: [],
      mcpServerIds: undefined,
      services: [{ backend: 'llamaCPP', isSetUp: true, devices: [] }],
    },
    problems: [],
  },
])('of $settings is gone: $problems', ({ settings, problems, where }) => {
  // The override replaces whole top-level entries, and an explicit undefined for the server ids
  // also replaces the list.
  const found = sessionSettingsProblems(settings, { ...available, ...where })
  expect(found.map(({ field, value }) => `${field} ${value}`)).toEqual(problems)
})

test('a problem names the setting and its value', () => {
  const problems = [
    { field: 'model', value: 'old.gguf' },
    { field: 'mcpServer', value: 'calendar' },
  ] as const
  expect(describeSettingsProblems(problems)).toBe(
    'Model “old.gguf” is no longer available. MCP server “calendar” is no longer available.',
  )
})
