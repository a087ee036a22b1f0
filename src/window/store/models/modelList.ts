/**
 * Makes one list of language and embedding models from all that is known: the catalogue in its order of preference,
 * what else lies on disk, and what the user added. Every source is read afresh, so a value that was taken back is gone
 * at once.
 */
import { pathKeyForCatalogModel, type ModelCapabilityValues } from '../../../common/lib/models/modelLibrary.ts'
import type { Model } from '../../../common/types/models.ts'
import { mergeCapabilities } from '../../lib/models/capabilityLayers.ts'

export interface ModelRecord extends Model {
  downloaded: boolean
  /** From the catalogue. */
  isPredefined: boolean
  /** Not in the catalogue, and added by the user. */
  isCustom: boolean
}

/** What was noted when the user added a model. */
export type CustomModel = ModelCapabilityValues & Partial<Pick<Model, 'type' | 'backend'>>

export interface ModelSources {
  catalogue: readonly Model[]
  onDisk: readonly Model[]
  custom: Readonly<Record<string, CustomModel>>
  /**
   * The list that this one replaces. A model that was deleted since stays in it, so that it can be downloaded again.
   */
  previous: readonly ModelRecord[]
  overridesFor(pathKey: string, name: string): ModelCapabilityValues | undefined
}

export function listModels({ catalogue, onDisk, custom, previous, overridesFor }: ModelSources): ModelRecord[] {
  const inCatalogue = firstBy(catalogue, nameOf)
  const before = firstBy(previous, nameOf)
  const downloaded = new Set(onDisk.map(({ name }) => name))
  const added = Object.entries(custom)
    .filter(([name]) => !inCatalogue.has(name) && !downloaded.has(name))
    .map(([name, { type, backend }]): Model => ({ name, type: type ?? backend ?? 'llamaCPP' }))
  const listed = new Set([...inCatalogue.keys(), ...downloaded, ...added.map(({ name }) => name)])

  return (
    [
      ...catalogue,
      ...onDisk.filter(({ name }) => !inCatalogue.has(name)),
      ...added,
      ...previous.filter(({ name }) => !listed.has(name)),
    ]
      // A projector is a part of its model.
      .filter(({ name }) => !/mmproj/i.test(name))
      .map(describe)
  )

  function describe(found: Model): ModelRecord {
    const { name, type } = found
    const entry = inCatalogue.get(name)
    const note = Object.hasOwn(custom, name) ? custom[name] : undefined
    const backend = found.backend ?? entry?.backend ?? before.get(name)?.backend ?? note?.backend
    const pathKey = pathKeyForCatalogModel(type, backend)?.pathKey
    const capabilities = mergeCapabilities(note, entry, pathKey === undefined ? undefined : overridesFor(pathKey, name))
    const mmproj = capabilities.mmproj ?? found.mmproj
    const { inferenceDefaults, llamaCppArgs, reasoningParser, enableMtp, requiresTrevane } =
      entry ?? before.get(name) ?? found
    return {
      ...capabilities,
      name,
      type,
      backend,
      mmproj,
      supportsVision: capabilities.supportsVision ?? (mmproj ? true : undefined),
      downloaded: downloaded.has(name),
      inferenceDefaults,
      llamaCppArgs,
      reasoningParser,
      enableMtp,
      requiresTrevane,
      isPredefined: entry !== undefined,
      isCustom: entry === undefined && note !== undefined,
    }
  }
}

const nameOf = ({ name }: { name: string }) => name

/** Of those that share a key, the first; in their order. */
export function firstBy<Item>(items: readonly Item[], keyOf: (item: Item) => string): Map<string, Item> {
  const found = new Map<string, Item>()
  for (const item of items) {
    const key = keyOf(item)
    if (!found.has(key)) found.set(key, item)
  }
  return found
}
