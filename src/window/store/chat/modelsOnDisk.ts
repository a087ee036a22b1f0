/**
 * The models that chats can choose from, until a models store with the user's own additions and preferences connects in its
 * place: the catalogue in its order of preference, and behind it what else lies in the model folders.
 */
import { reactive } from 'vue'
import type { ChatCollaborators } from './collaborators.ts'
import type { ListedModel } from './settings/models.ts'

export async function readModelsOnDisk(): Promise<ChatCollaborators['models']> {
  const [catalogue, ggufs, karvex, embeddings] = await Promise.all([
    hostApi.loadModels(), hostApi.getDownloadedGGUFLLMs(), hostApi.getDownloadedKarvexLLMModels(), hostApi.getDownloadedEmbeddingModels(),
  ])
  const found: ListedModel[] = [
    ...ggufs.map((name) => ({ name, type: 'llamaCPP' })), ...karvex.map((name) => ({ name, type: 'karvex' })), ...embeddings,
  ]
  const names = new Set(found.map(({ name }) => name))
  const known = new Set(catalogue.map(({ name }) => name))
  const models = [...catalogue, ...found.filter(({ name }) => !known.has(name))]
    // A projector is a part of its model.
    .filter(({ name }) => !/mmproj/i.test(name))
    .map((model) => ({
      ...model, supportsVision: model.supportsVision ?? Boolean(model.mmproj), downloaded: names.has(model.name), isPredefined: known.has(model.name),
    }))
  return reactive({
    models,
    checkModelAlreadyLoaded: async (wanted) =>
      wanted.map((model) => ({ ...model, model_path: '', already_loaded: names.has(model.repo_id) })),
  })
}
