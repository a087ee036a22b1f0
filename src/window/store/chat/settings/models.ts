/** The models that a chat can choose from, and the one rule by which a choice becomes a model. */
import { isLlmBackend, llmBackendTypes } from '../../../../common/lib/models/choices.ts'
import { pathKeyForCatalogModel } from '../../../../common/lib/models/modelLibrary.ts'
import type { LlmBackend, Model } from '../../../../common/types/models.ts'
import type { LoadedModel } from '../../../../common/types/services.ts'
import { usualChoice } from '../../../lib/models/modelChoices.ts'
import { CLOUD_MODEL_PATH_KEY } from '../backends.ts'
import { CLOUD_DEFAULT_MODEL, cloudModelCapabilities, cloudModelNames, type CloudProvider } from '../cloudProviders.ts'
import type { ModelChoices } from './chatSettings.ts'

/** As the models store lists them: the catalogue first, in order of preference. */
export interface ListedModel extends Omit<Model, 'type'> {
  type: string
  isPredefined?: boolean
}

export interface OfferedModel extends Omit<ListedModel, 'type'> {
  /** The backend that runs it; of an embedding model, too. */
  type: LlmBackend
  downloaded: boolean
  /** Orders the pickers, and hides nothing. */
  favorite: boolean
}

export interface LlmModel extends OfferedModel {
  /** The one that its backend uses. */
  active: boolean
}

type FavoriteLookup = (pathKey: string, modelName: string) => boolean

/** `loaded`: what llama.cpp has told of models, which counts for more than the user's or the catalogue's word. */
export function offeredChatModels(
  models: readonly ListedModel[],
  provider: CloudProvider | undefined,
  isFavorite: FavoriteLookup,
  loaded: Readonly<Record<string, LoadedModel>> = {},
): OfferedModel[] {
  const local = models.flatMap(({ type, ...model }): OfferedModel[] => {
    if (!isLlmBackend(type)) return []
    const { name, downloaded = false } = model
    const lacksTools = type === 'llamaCPP' && loaded[name]?.takesTools === false
    return [
      {
        ...model,
        type,
        downloaded,
        favorite: isMarked(name, type),
        ...(lacksTools && { supportsToolCalling: false }),
      },
    ]
  })
  if (!provider) return local
  return [...local, ...cloudModelNames(provider).map((name) => cloudModel(name, provider, isFavorite))]

  function isMarked(name: string, type: LlmBackend): boolean {
    const place = pathKeyForCatalogModel(type)
    return place !== undefined && isFavorite(place.pathKey, name)
  }
}

export function offeredEmbeddingModels(models: readonly ListedModel[], isFavorite: FavoriteLookup): OfferedModel[] {
  return models.flatMap(({ name, type, backend, downloaded = false }): OfferedModel[] =>
    type === 'embedding' && backend
      ? [{ name, type: backend, downloaded, favorite: isFavorite('embedding', name) }]
      : [],
  )
}

/**
 * The chosen one; when it isn't there, or nothing was chosen, another of the backend's. In place of a provider's model no other
 * answers: it would be paid for. Until the provider has told what it offers, the chosen one is asked for by its name.
 */
export function chosenModel<Offer extends OfferedModel>(
  models: readonly Offer[],
  backend: LlmBackend,
  name: string | null | undefined,
): Offer | undefined {
  const own = models.filter(({ type }) => type === backend)
  const chosen = own.find((model) => model.name === name)
  if (chosen || backend !== 'cloud' || !name) return chosen ?? usualChoice(own)
  return own[0]?.name === CLOUD_DEFAULT_MODEL ? { ...own[0], name } : undefined
}

/** A provider's model that answers without having been chosen counts as chosen: no other takes its place once it is gone. */
export function choicesWith(provider: CloudProvider | undefined, choices: ModelChoices): ModelChoices {
  return { ...choices, cloud: choices.cloud ?? provider?.usualModel ?? null }
}

export function markChosen(models: readonly OfferedModel[], choices: ModelChoices): LlmModel[] {
  const chosen = llmBackendTypes.flatMap((backend) => chosenModel(models, backend, choices[backend]) ?? [])
  return [...new Set([...models, ...chosen])].map((model) => ({ ...model, active: chosen.includes(model) }))
}

function cloudModel(name: string, provider: CloudProvider, isFavorite: FavoriteLookup): OfferedModel {
  const { supportsToolCalling, supportsVision, supportsReasoning, contextLength } = cloudModelCapabilities(
    provider,
    name,
  )
  return {
    name,
    type: 'cloud',
    downloaded: true,
    isPredefined: false,
    supportsToolCalling,
    supportsVision,
    supportsReasoning,
    // Providers may refuse the switch.
    supportsThinkingToggle: false,
    maxContextSize: contextLength,
    favorite: isFavorite(CLOUD_MODEL_PATH_KEY, name),
  }
}
