/** Where the window's start-up stands, which decides what the window shows, and a few facts that every later screen needs. */
import { defineStore } from 'pinia'
import { reactive, ref } from 'vue'
import type { ApiServiceInformation } from '../../common/types/services.ts'
import { useBackendServices } from './backendServices.ts'
import { useModels } from './models/models.ts'

const WAIT_MS = 15_000
const PAUSE_MS = 100

/** `loading` is a plain progress screen; set-up moves between the others. */
type GlobalSetupState = 'verifyBackend' | 'setupWizard' | 'loading' | 'failed' | 'running'

export const useGlobalSetup = defineStore('globalSetup', () => {
  const loadingState = ref<GlobalSetupState>('verifyBackend')
  /** Shown when the start has failed. */
  const errorMessage = ref('')
  const state = reactive({ version: '0.0.0.1', modelFolderReadOnly: false })
  /** The address of `ai-backend`; nothing listens there until `initSetup` has run. */
  const apiHost = ref('http://127.0.0.1:9999')

  async function initSetup(): Promise<void> {
    const setup = await hostApi.getInitSetting()
    if (!setup) throw new Error('The main process gave no start-up data')
    useModels().initPaths(setup.modelPaths)
    state.version = setup.version
    state.modelFolderReadOnly = setup.modelFolderReadOnly
    apiHost.value = (await waitForAiBackend()).baseUrl
  }

  /** Its drive may have been connected, or taken away, since the start. Never rejects: then the last answer holds. */
  async function checkModelFolder(): Promise<void> {
    const setup = await hostApi.getInitSetting().catch(() => undefined)
    if (setup) state.modelFolderReadOnly = setup.modelFolderReadOnly
  }

  return { loadingState, errorMessage, state, apiHost, initSetup, checkModelFolder }
})

/** A service event may list it at any moment; the main process is asked as well. */
async function waitForAiBackend(): Promise<ApiServiceInformation> {
  const services = useBackendServices()
  const isAiBackend = ({ serviceName }: ApiServiceInformation) => serviceName === 'ai-backend'
  // A computer often sets its clock right while it starts.
  const deadline = performance.now() + WAIT_MS
  while (performance.now() <= deadline) {
    const found = services.info.find(isAiBackend) ?? (await hostApi.getServices()).find(isAiBackend)
    if (found) return found
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
  }
  throw new Error('ai-backend service not found')
}
