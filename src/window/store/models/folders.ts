/** Where models lie, by kind, as the main process has it configured. Part of the models store. */
import { shallowRef } from 'vue'
import type { DownloadModelParam } from '../../../common/types/media.ts'
import type { ModelLists, ModelPaths } from '../../../common/types/models.ts'

/** Embedding models have one folder for each backend. */
const EMBEDDING_FOLDERS: Partial<Record<DownloadModelParam['backend'], string>> = {
  llama_cpp: 'llamaCPP',
  karvex: 'karvex',
}

export function setUpFolders() {
  /** Empty until the start-up data has arrived. */
  const paths = shallowRef<ModelPaths>({ ggufLLM: '', karvexLLM: '', embedding: '' })

  /** The folder that receives a download; empty when none is configured. */
  function getModelPath(type: string, backend: DownloadModelParam['backend'], configured = paths.value): string {
    const folder = configured[type] ?? ''
    const own = type === 'embedding' ? EMBEDDING_FOLDERS[backend] : undefined
    if (own !== undefined) return folder && joinPath(folder, own)
    return folder || (backend === 'comfyui' ? (configured.checkpoints ?? '') : '')
  }

  async function applyPathsSettings(wanted: ModelPaths): Promise<ModelLists> {
    const lists = await hostApi.updateModelPaths({ ...wanted })
    paths.value = wanted
    return lists
  }

  async function restorePathsSettings(): Promise<ModelLists> {
    await hostApi.restorePathsSettings()
    const setup = await hostApi.getInitSetting()
    if (!setup) throw new Error('The main process gave no start-up data')
    paths.value = setup.modelPaths
    return setup.modelLists
  }

  return {
    paths,
    getModelPath,
    initPaths: (wanted: ModelPaths) => void (paths.value = wanted),
    applyPathsSettings,
    restorePathsSettings,
  }
}

/** With "/" on every system, which all of them take. */
function joinPath(base: string, below: string): string {
  return `${base.replaceAll('\\', '/').replace(/\/+$/, '')}/${below}`
}
