/** A window on a fresh computer: nothing installed, nothing stored, Shared Use off. Tests change what they are about. */
import { createPinia, disposePinia, getActivePinia, setActivePinia } from 'pinia'
import { LocalSettingsSchema } from '../../common/types/settings.ts'
import { fakeHostApi, kernelSnapshot, type Answers, type FakeHostApi } from './hostApi.ts'
import { endStandIns } from './standIns.ts'

const settings = LocalSettingsSchema.parse({})

/** What the main process answers there. */
export const freshAnswers: Answers = {
  getDemoModeSettings: () => ({ ...settings, source: 'user', sharedInstall: false, profile: null }),
  getInitialPage: () => null,
  getLocalSettings: () => settings,
  getLocaleSettings: () => ({ locale: 'en-US', languageOverride: null }),
  updateLocalSettings: () => ({ success: true }),
  'kernel:getSnapshot': () => kernelSnapshot(),
  getServices: () => [],
  getBackendLaunchSettings: () => settings,
  migrateBackendLaunchSettings: () => ({ success: true }),
  updateServiceSettings: () => undefined,
  getComfyUiDefaultParameters: () => '',
  getLlamaCppDefaultParameters: () => '',
  resolveBackendVersion: () => undefined,
  detectTrevaneSsd: () => ({ detected: false }),
  detectOem: () => ({ vendor: 'unknown', manufacturer: '', overridden: false }),
  loadModels: () => [],
  getDownloadedGGUFLLMs: () => [],
  getDownloadedKarvexLLMModels: () => [],
  getDownloadedEmbeddingModels: () => [],
  getBackendAuthToken: () => 'token',
  'cloudProvider:getKey': () => null,
  'cloudProvider:saveKey': () => ({ success: true }),
  reloadPresets: () => [],
  loadUserPresets: () => [],
  'preferences:read': () => ({ success: true, sections: {} }),
  'preferences:migrate': () => ({ success: true }),
  'preferences:write': () => ({ success: true }),
}

/** New stores, empty browser storage, and a main process that gives these answers before the usual ones. */
export function freshWindow(answers: Answers = {}): FakeHostApi {
  localStorage.clear()
  sessionStorage.clear()
  window.name = ''
  // The tests' page has no list of changes to type into.
  document.execCommand = () => false
  globalThis.__ZMBX_DEMO_MODE__ = false
  globalThis.envVars ??= { productVersion: '', gitCommit: '', gitTag: '', debugToolsEnabled: false, dragsFiles: false }
  globalThis.__ZMBX_SHARED_USE__ = null
  endStandIns()
  // The last test's stores would go on reacting, and write into this one's files.
  const earlier = getActivePinia()
  if (earlier) disposePinia(earlier)
  setActivePinia(createPinia())
  return fakeHostApi({ ...freshAnswers, ...answers })
}
