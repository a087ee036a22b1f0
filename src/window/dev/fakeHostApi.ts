/** A main process that isn't there: enough answers for the window to run in an ordinary browser tab. */
import { LocalSettingsSchema } from '../../common/types/settings.ts'
import { fakeHostApi, kernelSnapshot } from '../testing/hostApi.ts'
import { service } from '../testing/services.ts'
import { fakeAgent } from './fakeAgent.ts'
import { fakeChat } from './fakeChat.ts'
import { fakeModels } from './fakeModels.ts'
import { fakeSetup } from './fakeSetup.ts'

// The imported modules have already run at this point, so they can't count on these values while
// they load.
globalThis.envVars = {
  productVersion: '0.1.0',
  gitTag: 'v0.1.0',
  gitCommit: '4f1c2ab',
  debugToolsEnabled: true,
  dragsFiles: false,
}

/**
 * Only the product mode is chosen here; the schema settles the rest.
 */
const settings = LocalSettingsSchema.parse({ productMode: 'studio' })
/**
 * Kept in localStorage, so preferences outlast a reload of the tab; without a stored entry they
 * begin empty.
 */
const sections: Record<string, unknown> = JSON.parse(localStorage.getItem('dev.preferences') ?? '{}')
/**
 * Vite resolves these patterns when it transforms the module, so they have to be literals. The
 * second one leaves out files that begin with an underscore, and `eager` gives the contents
 * themselves instead of functions that load them.
 */
const presetFiles = import.meta.glob<string>(['../../../modes/base/presets/*.json', '!**/_*.json'], {
  query: '?raw',
  import: 'default',
  eager: true,
})
/**
 * Gives addresses for the pictures, under keys that differ from those of the presets only in their
 * ending.
 */
const presetPictures = import.meta.glob<string>('../../../modes/base/presets/*.jpg', {
  query: '?url',
  import: 'default',
  eager: true,
})

/**
 * Port 9999 is the one that `fakeModels` catches in `fetch`. Changed here alone, requests to the
 * model service would go out to the network.
 */
const services = [
  service('ai-backend', { isRequired: true, baseUrl: 'http://127.0.0.1:9999', port: 9999 }),
  service('llamacpp-backend', {
    baseUrl: 'http://127.0.0.1:9998',
    port: 9998,
    devices: [{ id: 'Vulkan0', name: 'Graphics Card 16 GB', selected: true }],
  }),
]

const host = fakeHostApi({
  getInitialPage: async () => null,
  getDemoModeSettings: async () => ({ ...settings, source: 'user', sharedInstall: false, profile: null }),
  getLocalSettings: async () => settings,
  updateLocalSettings: async () => ({ success: true }),
  getBackendLaunchSettings: async () => settings,
  getLocaleSettings: async () => ({ locale: navigator.language, languageOverride: null }),
  getInitSetting: async () => ({
    modelLists: { embedding: [] },
    modelPaths: { ggufLLM: '', karvexLLM: '', embedding: '' },
    version: '0.1.0',
    modelFolderReadOnly: false,
  }),
  getGitHubRepoUrl: async () => 'https://example.org/zembrix/blob/v0.1.0/',
  getServices: async () => services,
  getComfyUiDefaultParameters: async () => '',
  getLlamaCppDefaultParameters: async () => '',
  resolveBackendVersion: async () => undefined,
  detectOem: async () => ({ vendor: 'unknown', manufacturer: '', overridden: false }),
  detectTrevaneSsd: async () => ({ detected: false }),
  // Finds the picture by the preset's own path, `a.json` with `a.jpg`, and gives null where there
  // is none.
  reloadPresets: async () =>
    Object.entries(presetFiles).map(([file, content]) => ({
      content,
      image: presetPictures[file.replace('.json', '.jpg')] ?? null,
    })),
  loadUserPresets: async () => [],
  'kernel:getSnapshot': async () => kernelSnapshot({ services }),
  'conversations:bootstrap': async () => ({ status: 'empty' }),
  'conversations:save': async () => ({ success: true }),
  'conversations:delete': async () => ({ success: true }),
  'conversations:saveLastMainKey': async () => ({ success: true }),
  'ragDocuments:read': async () => ({ success: true, section: null }),
  'ragDocuments:write': async () => ({ success: true }),
  setLastChatBackendLoadActive: async () => ({ success: true }),
  rememberChatBackendLoad: async () => ({ success: true }),
  selectDevice: async () => undefined,
  'permissions:list': async () => ({ success: true, grants: [] }),
  'preferences:read': async () => ({ success: true, sections }),
  'preferences:migrate': async () => ({ success: true }),
  'preferences:write': async (section, value) => {
    // Changes the same object that 'preferences:read' hands out, so the next read has the new
    // value, and then stores all sections together.
    sections[section] = value
    localStorage.setItem('dev.preferences', JSON.stringify(sections))
    return { success: true }
  },
})
// These calls need the finished host, and some answer the same names, such as `loadModels` in
// `fakeChat` and `fakeModels`, so keep their order.
fakeChat(host)
if (new URLSearchParams(location.search).has('agent')) fakeAgent(host)
fakeSetup(host, settings)
// `has` is content with a bare `?models`, which counts as 0 and gives the named models alone.
if (new URLSearchParams(location.search).has('models')) fakeModels(host)
