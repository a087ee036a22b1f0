/**
 * Which language models a picker may offer. Every rule takes what it needs, so all pickers offer the same.
 */
import { modelLabel } from '../../../common/lib/models/modelLibrary.ts'
import type { LlmBackend } from '../../../common/types/models.ts'
import type { ChatPreset } from '../../../common/types/preset.ts'
import { modelMeetsPresetRequirements, type PresetModelGate, type PresetModelRequirements } from '../presets/gates.ts'

export interface ChoiceModel extends PresetModelGate {
  name: string
  type: LlmBackend
  favorite?: boolean
  downloaded?: boolean
  /** From the catalogue; what the user added or what lies on disk isn't. */
  isPredefined?: boolean
  largeMoe?: boolean
  /** Too large without the partner's drive. */
  requiresTrevane?: boolean
}

type ModelChoicePreset = { type: string } & Partial<
  Pick<
    ChatPreset,
    | 'requiresVision'
    | 'requiresToolCalling'
    | 'requiresReasoning'
    | 'requiresCoding'
    | 'requiresAgentic'
    | 'requiresNpuSupport'
    | 'filterTxt2TxtOnly'
    | 'filterLargeMoeOnly'
    | 'advancedMode'
  >
>

export interface ModelChoiceContext {
  backend: LlmBackend
  preset: ModelChoicePreset | null
  /** The Karvex device that the choice is made for is an NPU. */
  onNpu: boolean
  trevaneSsdDetected: boolean
}

interface Requirements extends PresetModelRequirements {
  txt2TxtOnly: boolean
  largeMoeOnly: boolean
  advancedMode: boolean
}

/** Favourites first, then a model that is the only one on the disk; apart from that they keep their order. */
function sortFavoritesFirst<Item extends { favorite?: boolean; downloaded?: boolean }>(
  models: readonly Item[],
): Item[] {
  const onDisk = models.filter(({ downloaded }) => downloaded)
  const rank = (model: Item) => (model.favorite ? 0 : onDisk.length === 1 && model === onDisk[0] ? 1 : 2)
  return models.toSorted((one, other) => rank(one) - rank(other))
}

export function llmModelChoices<Item extends ChoiceModel>(
  models: readonly Item[],
  { backend, preset, onNpu, trevaneSsdDetected }: ModelChoiceContext,
): Item[] {
  const own = sortFavoritesFirst(models.filter(({ type }) => type === backend))
  // What a provider's model can do is only assumed.
  if (backend === 'cloud') return own
  const required = presetRequirements(preset)
  return own.filter(
    (model) =>
      (!model.requiresTrevane || trevaneSsdDetected) &&
      (!required.largeMoeOnly || model.largeMoe === true) &&
      modelMeetsPresetRequirements(model, required) &&
      (backend !== 'karvex' || onNpu === (model.npuSupport === true)) &&
      (!required.txt2TxtOnly || (!model.supportsVision && !model.supportsReasoning)) &&
      (required.advancedMode || model.isPredefined === true || suitsAsAddition(model, required)),
  )
}

/** Where the user has chosen none of them: rather one that is there than one that has to be downloaded. */
export function usualChoice<Item extends { downloaded?: boolean }>(models: readonly Item[]): Item | undefined {
  return models.find(({ downloaded }) => downloaded) ?? models[0]
}

/** A model that nobody has tried with the presets is offered where its declared abilities are wanted. */
function suitsAsAddition(model: ChoiceModel, required: Requirements): boolean {
  const isWanted =
    (required.vision && model.supportsVision) ||
    (required.toolCalling && model.supportsToolCalling) ||
    (required.reasoning && model.supportsReasoning) ||
    (required.coding && model.supportsCoding) ||
    (required.agentic && model.supportsAgentic) ||
    (required.npuSupport && model.npuSupport)
  const isPlain = !model.supportsVision && !model.supportsReasoning && !model.supportsToolCalling && !model.npuSupport
  return isWanted === true || (required.txt2TxtOnly && isPlain)
}

/** Only chat presets demand anything of a language model. */
function presetRequirements(preset: ModelChoicePreset | null): Requirements {
  const chat = preset?.type === 'chat' ? preset : undefined
  return {
    vision: chat?.requiresVision === true,
    toolCalling: chat?.requiresToolCalling === true,
    reasoning: chat?.requiresReasoning === true,
    coding: chat?.requiresCoding === true,
    agentic: chat?.requiresAgentic === true,
    npuSupport: chat?.requiresNpuSupport === true,
    txt2TxtOnly: chat?.filterTxt2TxtOnly === true,
    largeMoeOnly: chat?.filterLargeMoeOnly === true,
    advancedMode: chat?.advancedMode === true,
  }
}

/** The entries of a picker of embedding models: those of the backend that reads the documents. */
export function embeddingModelChoices(
  models: readonly { name: string; type: string; downloaded: boolean; favorite?: boolean }[],
  backend: LlmBackend,
) {
  return sortFavoritesFirst(models.filter(({ type }) => type === backend)).map(({ name, downloaded }) => ({
    value: name,
    label: modelLabel(name),
    active: downloaded,
  }))
}
