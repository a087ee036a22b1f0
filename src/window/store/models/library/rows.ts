/**
 * Joins what the application knows of models from four places into one list of rows: the catalogue with its additions,
 * what presets need, what the speech features load, and what lies in the model folders. A row's id is its identity; the
 * first place that knows a model makes its row.
 */
import {
  canonicalPathKey,
  mediaModelBackend,
  modelEntryId,
  modelLabel,
  pathKeyForCatalogModel,
  readableModelName,
  type ModelCapabilityValues,
  type ModelPlacement,
} from '../../../../common/lib/models/modelLibrary.ts'
import type { Model, ScannedModel } from '../../../../common/types/models.ts'
import { hasCapabilityOverrides, mergeCapabilities } from '../../../lib/models/capabilityLayers.ts'
import { presetDisplayName } from '../../../lib/presets/names.ts'
import { firstBy, type ModelRecord } from '../modelList.ts'
import type { ModelPreferencesById } from '../preferences.ts'

/** `custom`: added by the user. `disk`: known only because it lies in a model folder. */
type ModelSource = 'catalog' | 'disk' | 'custom'

/** Read-only: the catalogue's word, applied by itself when the model runs. */
type PublisherSettings = Pick<Model, 'inferenceDefaults' | 'llamaCppArgs' | 'reasoningParser' | 'enableMtp'>

export interface ModelEntry extends ModelPlacement, PublisherSettings {
  id: string
  /** The model's name on the hub: `owner/repo`, or a file of it. */
  name: string
  label: string
  source: ModelSource
  downloaded: boolean
  /** These five only for what was found on disk. */
  absolutePath?: string
  sizeBytes?: number
  modifiedAt?: number
  isDirectory?: boolean
  /** Only a part of it lies there. */
  isUnfinished?: boolean
  /** With the user's corrections; means something for language models only. */
  capabilities: ModelCapabilityValues
  hasCapabilityOverrides: boolean
  favorite: boolean
  /** Presets and features that need the model. */
  requiredBy: string[]
  additionalLicenseLink?: string
}

export interface RequiredModelInput {
  presetName: string
  /** A path key, perhaps by an older name. */
  type: string
  model: string
  additionalLicenceLink?: string
}

export interface SpeechModelInput {
  name: string
  pathKey: 'STT' | 'TTS'
  /** The feature, as its user knows it. */
  usedBy: string
  serviceBackend: ModelPlacement['serviceBackend']
}

export interface LibrarySources {
  catalogModels: readonly ModelRecord[]
  scanned: readonly ScannedModel[]
  requiredModels: readonly RequiredModelInput[]
  speechModels: readonly SpeechModelInput[]
  preferences: ModelPreferencesById
}

type Row = Omit<ModelEntry, 'id' | 'label' | 'capabilities' | 'hasCapabilityOverrides' | 'favorite' | 'requiredBy'>

export function buildEntries({
  catalogModels,
  scanned,
  requiredModels,
  speechModels,
  preferences,
}: LibrarySources): ModelEntry[] {
  const onDisk = firstBy(scanned, ({ pathKey, name }) => modelEntryId(canonicalPathKey(pathKey), name))
  const required = firstBy(requiredModels, ({ type, model }) => modelEntryId(canonicalPathKey(type), model))
  const speech = firstBy(speechModels, ({ pathKey, name }) => modelEntryId(pathKey, name))
  const requiredBy = new Map<string, string[]>()
  for (const { type, model, presetName } of requiredModels) {
    credit(modelEntryId(canonicalPathKey(type), model), presetDisplayName(presetName))
  }
  for (const { pathKey, name, usedBy } of speechModels) credit(modelEntryId(pathKey, name), usedBy)
  const entries = new Map<string, ModelEntry>()

  function credit(id: string, who: string): void {
    const known = requiredBy.get(id) ?? []
    if (!known.includes(who)) requiredBy.set(id, [...known, who])
  }

  function add(id: string, row: Row, capabilities?: ModelCapabilityValues): void {
    if (entries.has(id)) return
    const preference = preferences[id]
    entries.set(id, {
      ...row,
      id,
      label: modelLabel(row.name),
      capabilities: mergeCapabilities(capabilities, preference?.capabilities),
      hasCapabilityOverrides: hasCapabilityOverrides(preference?.capabilities),
      favorite: preference?.favorite === true,
      requiredBy: requiredBy.get(id) ?? [],
    })
  }

  for (const model of catalogModels) {
    const placement = pathKeyForCatalogModel(model.type, model.backend)
    if (!placement) continue
    const { name, downloaded, inferenceDefaults, llamaCppArgs, reasoningParser, enableMtp } = model
    const id = modelEntryId(placement.pathKey, name)
    add(
      id,
      {
        ...placement,
        name,
        downloaded,
        source: sourceOf(model),
        ...placeOnDisk(onDisk.get(id)),
        inferenceDefaults,
        llamaCppArgs,
        reasoningParser,
        enableMtp,
      },
      model,
    )
  }

  // The catalogue lists every language and embedding model on disk already, but not what is left of one taken off it.
  for (const [id, found] of onDisk) {
    if (found.useCase !== 'media' && found.useCase !== 'speech' && !found.isUnfinished) continue
    const [need, voice] = [required.get(id), speech.get(id)]
    add(id, {
      name: need?.model ?? voice?.name ?? readableModelName(found.name),
      useCase: found.useCase,
      pathKey: canonicalPathKey(found.pathKey),
      // The speech folders hold the models of several services.
      serviceBackend: voice?.serviceBackend ?? found.serviceBackend,
      source: need || voice ? 'catalog' : 'disk',
      downloaded: !found.isUnfinished,
      ...placeOnDisk(found),
      additionalLicenseLink: need?.additionalLicenceLink,
    })
  }

  for (const [id, { type, model, additionalLicenceLink }] of required) {
    add(id, {
      name: model,
      useCase: 'media',
      pathKey: canonicalPathKey(type),
      serviceBackend: mediaModelBackend(type),
      source: 'catalog',
      downloaded: false,
      additionalLicenseLink: additionalLicenceLink,
    })
  }
  for (const [id, { name, pathKey, serviceBackend }] of speech) {
    add(id, { name, useCase: 'speech', pathKey, serviceBackend, source: 'catalog', downloaded: false })
  }
  return [...entries.values()]
}

/** Whole or in part: it can be shown there, and deleted. */
export function isOnDisk({ downloaded, isUnfinished, absolutePath }: ModelEntry): boolean {
  return (downloaded || isUnfinished === true) && absolutePath !== undefined
}

/** An addition stays one after its download, so that it can still be taken off the list. */
function sourceOf({ isPredefined, isCustom, downloaded }: ModelRecord): ModelSource {
  if (isPredefined) return 'catalog'
  return downloaded && !isCustom ? 'disk' : 'custom'
}

function placeOnDisk(found: ScannedModel | undefined) {
  return (
    found && {
      absolutePath: found.absolutePath,
      sizeBytes: found.sizeBytes,
      modifiedAt: found.modifiedAt,
      isDirectory: found.isDirectory,
      isUnfinished: found.isUnfinished,
    }
  )
}
