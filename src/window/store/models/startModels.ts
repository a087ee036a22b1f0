/**
 * Puts the models into their place in the window: the chat stores find them, downloads have their service, and prompts
 * of the main process are answered. Once per page load, before the stores have their data.
 */
import { connectChatNeighbours, type CheckedModel, type ModelReference } from '../chat/neighbours.ts'
import { connectUpperStores } from '../upperStores.ts'
import { requestDownload, requestVramWarning } from './consent.ts'
import { downloadPercent } from './downloads/figures.ts'
import { modelDownloads } from './downloads/modelDownloads.ts'
import { startModelDownloader } from './downloads/startModelDownloader.ts'
import { useModels } from './models.ts'
import { useModelPreferences } from './preferences.ts'
import { startPermissionsAdapter } from './prompts/adapter.ts'

export function startModels(): void {
  const models = useModels()
  connectUpperStores({ initModelPaths: models.initPaths, confirmMemoryUse: requestVramWarning })
  connectChatNeighbours({
    models: {
      get models() {
        return models.models
      },
      checkModelAlreadyLoaded: checkForChat,
    },
    whenModelsListed: models.whenReady,
    modelPreferences: useModelPreferences(),
    downloads: {
      requestDownload,
      detachGroup: modelDownloads().detachGroup,
      downloadOf(key) {
        const wait = modelDownloads().snapshot(key)
        return wait && { percent: downloadPercent(wait.progress), queued: wait.status === 'queued' }
      },
    },
  })
  startModelDownloader()
  startPermissionsAdapter()
}

/** What lies on disk can be chatted with also while the model service doesn't answer: then its names have to do. */
async function checkForChat(wanted: ModelReference[]): Promise<CheckedModel[]> {
  const { checkModelAlreadyLoaded, listDownloaded, getModelPath } = useModels()
  try {
    return await checkModelAlreadyLoaded(wanted)
  } catch (failure) {
    const onDisk = new Set((await listDownloaded()).map(({ name }) => name))
    if (wanted.some(({ repo_id: name }) => !onDisk.has(name))) throw failure
    return wanted.map((model) => ({
      ...model,
      model_path: getModelPath(model.type, model.backend),
      already_loaded: true,
    }))
  }
}
