/** A model that the user adds: what was typed of it, the checks, and everything that follows from a yes. */
import { onScopeDispose, ref } from 'vue'
import type { LocalLlmBackend } from '../../../../common/lib/chat/localServices.ts'
import {
  modelEntryId,
  pathKeyForCatalogModel,
  type ModelCapabilityValues,
} from '../../../../common/lib/models/modelLibrary.ts'
import type { Model } from '../../../../common/types/models.ts'
import { pickDefined } from '../../../lib/models/capabilityLayers.ts'
import { hubReference } from '../../../lib/models/hub.ts'
import { t, type MessageKey } from '../../../lib/texts.ts'
import { useTextInference } from '../../../store/chat/textInference.ts'
import { useErrors } from '../../../store/errors.ts'
import { useModelLibrary } from '../../../store/models/library/modelLibrary.ts'
import { useModels } from '../../../store/models/models.ts'
import { useProductMode } from '../../../store/productMode.ts'

type AddUseCase = 'llm' | 'embedding'

/** A model of llama.cpp is a file within a repository, one of Karvex a whole repository. */
const isReference: Record<LocalLlmBackend, (name: string) => boolean> = {
  llamaCPP: (name) => name.split('/').length >= 3 && /\.gguf$/i.test(name),
  karvex: (name) => name.split('/').length === 2,
}

export function useNewModel() {
  const models = useModels()
  const chat = useTextInference()
  const library = useModelLibrary()

  const useCase = ref<AddUseCase>('llm')
  const backend = ref<LocalLlmBackend>(
    chat.backend === 'karvex' && !useProductMode().isVoriduModeSelected ? 'karvex' : 'llamaCPP',
  )
  const reference = ref('')
  const capabilities = ref<ModelCapabilityValues>({ largeMoe: false })
  const message = ref('')
  const isBusy = ref(false)
  let isCancelled = false
  onScopeDispose(() => (isCancelled = true))

  /** An embedding model has no capabilities to speak of. */
  function chooseUseCase(wanted: AddUseCase): void {
    if (wanted === useCase.value) return
    useCase.value = wanted
    capabilities.value = wanted === 'llm' ? { largeMoe: false } : {}
  }

  /** What the other backend's form doesn't show must not be kept unseen. */
  function chooseBackend(wanted: LocalLlmBackend): void {
    backend.value = wanted
    capabilities.value = { ...capabilities.value, npuSupport: undefined, toolParser: undefined, mmproj: undefined }
  }

  /** What speaks against it before anybody is asked. */
  function findMistake(name: string, projector: string | undefined): MessageKey | undefined {
    const isValid = isReference[backend.value]
    if (!isValid(name)) return 'MODEL_MANAGER_ADD_INVALID_NAME'
    if (projector && !isValid(projector)) return 'MODEL_MANAGER_ADD_INVALID_VISION_NAME'
    return models.models.some((model) => model.name === name) ? 'ERROR_ALREADY_IN_MODELS' : undefined
  }

  async function findMissing(name: string, projector: string | undefined): Promise<MessageKey | undefined> {
    if (!(await models.checkIfHuggingFaceUrlExists(name))) return 'ERROR_REPO_NOT_EXISTS'
    return projector && !(await models.checkIfHuggingFaceUrlExists(projector))
      ? 'MODEL_MANAGER_ADD_VISION_NOT_FOUND'
      : undefined
  }

  async function record(model: Model, on: LocalLlmBackend): Promise<void> {
    await models.addModel(model)
    // Never at the price of another chat backend.
    if (model.type === 'embedding') chat.selectEmbeddingModel(on, model.name)
    else if (chat.backend === on) chat.selectModel(on, model.name)
    // The download is asked for through the model's row.
    await library.refresh()
    const place = pathKeyForCatalogModel(model.type, on)
    if (place) void library.downloadOne(modelEntryId(place.pathKey, model.name))
  }

  /** Answers whether the model was added; else the message says what is wrong, or a toast has. */
  async function add(): Promise<boolean> {
    if (isBusy.value) return false
    const name = hubReference(reference.value)
    const projector = capabilities.value.mmproj?.trim()
    const on = backend.value
    const type = useCase.value === 'embedding' ? 'embedding' : on
    const mistake = findMistake(name, projector)
    if (mistake) {
      message.value = t(mistake)
      return false
    }
    isBusy.value = true
    try {
      const model: Model = { ...pickDefined(capabilities.value), name, type, backend: on, downloaded: false }
      const missing = await findMissing(name, projector)
      message.value = missing ? t(missing) : ''
      if (missing || isCancelled) return false
      await record(model, on)
      return true
    } catch (failure) {
      useErrors().report(failure, {
        category: 'model',
        code: 'model/add-failed',
        userMessage: t('MODEL_MANAGER_ADD_FAILED'),
      })
      return false
    } finally {
      isBusy.value = false
    }
  }

  return { useCase, backend, reference, capabilities, message, isBusy, chooseUseCase, chooseBackend, add }
}
