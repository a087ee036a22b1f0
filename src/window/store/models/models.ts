/**
 * The window's one picture of language and embedding models: which there are, which of them lie on this computer, what
 * each can do. Media and speech models aren't in its list; the model library adds them.
 */
import { defineStore } from 'pinia'
import { ref, shallowRef } from 'vue'
import type { Model } from '../../../common/types/models.ts'
import { mergeCapabilities } from '../../lib/models/capabilityLayers.ts'
import { persistPick } from '../../lib/storage/persistPick.ts'
import { t } from '../../lib/texts.ts'
import { useErrors } from '../errors.ts'
import { developerMode } from '../settings/debugSettings.ts'
import { setUpDiskListing } from './diskListing.ts'
import { setUpFolders } from './folders.ts'
import { setUpHubAccess } from './hubAccess.ts'
import { listModels, type CustomModel, type ModelRecord } from './modelList.ts'
import { useModelPreferences } from './preferences.ts'
import { setUpPresence } from './presence.ts'

const STORAGE_KEY = 'models'

/** Small enough to try things out with. */
const devOnlyModels: Model[] = [
  {
    name: 'LiquidAI/LFM2.5-350M-GGUF/LFM2.5-350M-Q4_K_M.gguf',
    type: 'llamaCPP',
    supportsToolCalling: true,
    supportsVision: false,
    supportsReasoning: false,
    maxContextSize: 1024,
  },
]

export const useModels = defineStore('models', () => {
  const preferences = useModelPreferences()
  const models = shallowRef<readonly ModelRecord[]>([])
  const customModelMetadata = ref<Record<string, CustomModel>>({})
  const hub = setUpHubAccess(STORAGE_KEY)
  persistPick(STORAGE_KEY, { customModelMetadata, hfEndpoint: hub.hfEndpoint })

  const { initPaths, ...folders } = setUpFolders()
  const listDownloaded = setUpDiskListing()
  const presence = setUpPresence(
    folders.getModelPath,
    () => (hub.hfTokenIsValid.value ? hub.hfToken.value : undefined),
    listDownloaded,
  )
  let lastStarted = 0
  let lastApplied = 0

  /** Reads everything anew. Rejects, and leaves the list as it is, when there is no catalogue to be had. */
  async function refreshModels(): Promise<void> {
    const run = (lastStarted += 1)
    const [catalogue, onDisk] = await Promise.all([hostApi.loadModels(), listDownloaded()])
    // One that started later has seen more.
    if (run < lastApplied) return
    lastApplied = run
    models.value = listModels({
      catalogue: developerMode() ? [...catalogue, ...devOnlyModels] : catalogue,
      onDisk,
      custom: customModelMetadata.value,
      previous: models.value,
      overridesFor: preferences.capabilityOverridesFor,
    })
  }

  async function addModel(model: Model & { isPredefined?: boolean }): Promise<void> {
    const { name, type, backend, isPredefined = false } = model
    if (!isPredefined) {
      customModelMetadata.value = {
        ...customModelMetadata.value,
        [name]: { ...mergeCapabilities(model), type, backend },
      }
    }
    models.value = [...models.value, { ...model, downloaded: false, isPredefined, isCustom: !isPredefined }]
    await refreshModels()
  }

  /** What the catalogue lists, or what lies on disk, comes back at once. */
  async function removeCustomModel(name: string): Promise<void> {
    const { [name]: _removed, ...others } = customModelMetadata.value
    customModelMetadata.value = others
    models.value = models.value.filter((model) => model.name !== name)
    await refreshModels()
  }

  /** The first list is there; it already holds the user's corrections. Never rejects. */
  const ready = preferences
    .init()
    .then(refreshModels)
    .catch(
      (failure: unknown) =>
        void useErrors().report(failure, {
          category: 'model',
          code: 'model/catalogue-failed',
          userMessage: t('MODEL_CATALOGUE_FAILED'),
        }),
    )

  return {
    models,
    refreshModels,
    listDownloaded,
    addModel,
    removeCustomModel,
    customModelMetadata,
    whenReady: () => ready,
    ...hub,
    ...folders,
    initPaths,
    ...presence,
  }
})
