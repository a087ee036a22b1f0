/**
 * What the next run of the image, edit and video modes is made with: the standard settings, and the inputs of the active
 * preset's workflow. Each preset, and each of its variants, keeps its own. Part of the image panel's store.
 */
import { computed, ref, shallowRef, watch, type ComputedRef } from 'vue'
import {
  normalizeComfyUIModelName,
  OPTIONAL_MODEL_NONE,
  requiredModelToComfyUIName,
} from '../../../common/lib/media/workflow/models.ts'
import { getFirstVariantName } from '../../../common/lib/presets/firstVariant.ts'
import { SAFETY_NODE_TITLE } from '../../../common/lib/sharedUse/contentPolicy.ts'
import type { ComfyDynamicInputWithCurrent } from '../../../common/types/media.ts'
import type { ComfyInput, ComfyUiPreset, Setting } from '../../../common/types/preset.ts'
import { presetSettingsKey } from '../../lib/media/settingsKey.ts'
import { makeFileBackedPreference } from '../preferences/fileBackedPreference.ts'
import { usePresets } from '../presets.ts'
import { LEGACY_KEY } from './gallery.ts'

/**
 * The prompt is left out because it is neither saved per preset nor touched by loading.
 */
type StandardSetting = Exclude<NonNullable<Setting['settingName']>, 'prompt'>
type Value = string | number | boolean
type SavedValues<Names extends string = string> = Partial<Record<Names, Value>>

/**
 * The last resort when neither a saved value nor the preset has one. `satisfies` makes the type
 * check fail if a setting name is added without a default.
 */
const DEFAULTS = {
  seed: -1,
  inferenceSteps: 4,
  width: 512,
  height: 512,
  resolution: '512x512',
  batchSize: 1,
  negativePrompt: 'nsfw',
  safetyCheck: true,
  showPreview: true,
} satisfies Record<StandardSetting, Value>

/** An input as the panel works with it: writing `current` saves it. */
export type PanelInput = ComfyDynamicInputWithCurrent & { readonly reference: string }

/** How saved values name an input. */
function inputReference({ nodeTitle, nodeInput }: Pick<ComfyInput, 'nodeTitle' | 'nodeInput'>): string {
  // Gives `width.value` or `Painting.image`. These names are in the preferences file, so another
  // form would leave the values already saved unfound.
  return `${nodeTitle}.${nodeInput}`
}

function isComfyInput(setting: Setting | ComfyInput): setting is ComfyInput {
  return 'nodeTitle' in setting && 'nodeInput' in setting
}

/**
 * Two kinds of state run through here. Standard settings are refs: loading fills them, and a
 * synchronous watcher copies changes back into `settingsPerPreset`. Workflow inputs have no refs;
 * they are computed from the preset and `comfyInputsPerPreset`, and writing `current` replaces the
 * latter. Both are filed under `settingsKey`, so a change of preset or variant changes what is
 * read and written.
 */
export function setUpPanelSettings() {
  const presets = usePresets()
  const activePreset: ComputedRef<ComfyUiPreset | null> = computed(() => {
    const preset = presets.activePresetWithVariant
    return preset?.type === 'comfy' ? preset : null
  })
  // Falls back to the first variant, so a preset with no choice made shares its key with an
  // explicit choice of that variant: both are `Large:Fast`.
  const variant = computed(() => {
    const preset = activePreset.value
    return preset && (presets.activeVariantName[preset.name] ?? getFirstVariantName(preset))
  })
  /** Empty while no preset of these modes is active: then nothing is saved. */
  const settingsKey = computed(() =>
    activePreset.value ? presetSettingsKey(activePreset.value.name, variant.value) : '',
  )

  const prompt = ref('')
  const seed = ref(DEFAULTS.seed)
  const inferenceSteps = ref(DEFAULTS.inferenceSteps)
  const width = ref(DEFAULTS.width)
  const height = ref(DEFAULTS.height)
  const batchSize = ref(DEFAULTS.batchSize)
  const negativePrompt = ref(DEFAULTS.negativePrompt)
  const safetyCheck = ref(DEFAULTS.safetyCheck)
  const showPreview = ref(DEFAULTS.showPreview)
  // Holds nothing itself. `1024x768` sets the width to 1024 and the height to 768; text without
  // two positive numbers gives NaN or zero and leaves the size as it was.
  const resolution = computed({
    get: () => `${width.value}x${height.value}`,
    set(size) {
      const [across, down] = size.split('x').map(Number)
      if (across! > 0 && down! > 0) [width.value, height.value] = [across!, down!]
    },
  })
  // The order counts: loading goes through these keys in turn, and `resolution` has to follow
  // `width` and `height` to overwrite them.
  const standard = {
    seed,
    inferenceSteps,
    width,
    height,
    resolution,
    batchSize,
    negativePrompt,
    safetyCheck,
    showPreview,
  }

  /** Replaced at every change, never edited. */
  const settingsPerPreset = shallowRef<Record<string, SavedValues<StandardSetting>>>({})
  // An entry is undefined after a reset. Reading it is the same as finding nothing saved, and it
  // is dropped on the way to the file.
  const comfyInputsPerPreset = shallowRef<Record<string, SavedValues | undefined>>({})
  const { init: hydrate } = makeFileBackedPreference({
    section: 'imageGenerationPresets',
    refs: { settingsPerPreset, comfyInputsPerPreset },
    legacyKey: LEGACY_KEY,
    legacySlim: true,
    toFile: withoutPixels,
    readLate: loadSettingsForActivePreset,
  })

  /* Standard settings */

  const settingOf = (name: string) => activePreset.value?.settings.find((setting) => setting.settingName === name)
  // False also for a setting that the preset doesn't list, which keeps such values from being
  // saved.
  const isModifiable = (name: string) => settingOf(name)?.modifiable === true

  function settingIsRelevant(name: string): boolean {
    const setting = settingOf(name)
    return setting !== undefined && (setting.displayed || setting.modifiable)
  }

  // Tells the two watchers below that a load is writing, not the user. This works because they are
  // synchronous: a later flush would find the flag lowered and save defaults as if they had been
  // chosen.
  let isLoading = false

  function loadSettingsForActivePreset(): void {
    if (!activePreset.value) return
    const saved = settingsPerPreset.value[settingsKey.value]
    isLoading = true
    // The resolution comes last of the three and decides the size.
    for (const name of Object.keys(standard) as StandardSetting[]) {
      const own = settingOf(name)
      // For these two a locked setting outranks what was saved while it was still open, so
      // `safetyCheck` with `modifiable: false` takes the preset's value.
      const isLocked = (name === 'safetyCheck' || name === 'showPreview') && own?.modifiable === false
      // `??` lets a saved `false`, 0 or empty text stand; `||` would replace them with the
      // default.
      const value = (isLocked ? undefined : saved?.[name]) ?? own?.defaultValue ?? DEFAULTS[name]
      // Assigning goes through the setter of the ref, or of the computed `resolution`, and spares
      // a type check for each kind of value.
      Object.assign(standard[name], { value })
    }
    isLoading = false
    // A workflow without a size setting keeps its own input. Otherwise a width of 1024 there would
    // be overwritten with the fallback of 512.
    if (['width', 'height', 'resolution'].some(settingOf)) tellSize({ isChosen: false })
  }

  watch(
    Object.values(standard),
    () => {
      // Runs inside the assignment, so the value is filed under the key active at that moment. If
      // it waited, a quick switch of preset would file it under the next one.
      if (!isLoading) saveSettings()
    },
    { flush: 'sync' },
  )

  function saveSettings(): void {
    if (!settingsKey.value) return
    const names = (Object.keys(standard) as StandardSetting[]).filter(isModifiable)
    // Takes all modifiable settings, not just the changed one. From then on they are saved values
    // and hide a default that the preset changes later.
    const values = Object.fromEntries(names.map((name) => [name, standard[name].value]))
    settingsPerPreset.value = {
      ...settingsPerPreset.value,
      [settingsKey.value]: { ...settingsPerPreset.value[settingsKey.value], ...values },
    }
  }

  /** Workflows that work towards a size read it from these inputs. What the user entered there stands until he picks another. */
  function tellSize({ isChosen }: { isChosen: boolean }): void {
    for (const [title, size] of [
      ['width', width.value],
      ['height', height.value],
    ] as const) {
      // Looked up within the loop because writing the width rebuilds the list before the height is
      // handled.
      const input = findInput(title, 'value')
      if (!input || input.current === size) continue
      // On loading, an input with nothing saved goes from 64 to 1024, and that write saves it. A
      // 640 entered later is therefore kept at the next load, until the user changes the panel's
      // size.
      if (isChosen || savedInputs.value?.[input.reference] === undefined) input.current = size
    }
  }
  watch(
    [width, height],
    () => {
      if (!isLoading) tellSize({ isChosen: true })
    },
    { flush: 'sync' },
  )

  // Clears what is saved before loading, since loading prefers saved values. The prompt goes even
  // when no preset is active.
  function resetActivePresetSettings(): void {
    prompt.value = ''
    if (settingsKey.value) {
      settingsPerPreset.value = { ...settingsPerPreset.value, [settingsKey.value]: {} }
      comfyInputsPerPreset.value = { ...comfyInputsPerPreset.value, [settingsKey.value]: undefined }
    }
    loadSettingsForActivePreset()
  }

  /* Inputs of the workflow */

  const savedInputs = computed(() => comfyInputsPerPreset.value[settingsKey.value])

  // The default key is worked out at the call. An entry of the list passes its own key instead, so
  // a late write reaches the preset it came from.
  function saveInput(reference: string, value: Value | undefined, key = settingsKey.value): void {
    if (!key) return
    const before = comfyInputsPerPreset.value
    // Both levels are copied because a `shallowRef` notices only a new object. Spreading a missing
    // entry adds nothing.
    comfyInputsPerPreset.value = { ...before, [key]: { ...before[key], [reference]: value } }
  }

  const modelOptionsByType = useModelOptions(activePreset)

  /** Made anew after every write: who holds an entry looks it up again. */
  const comfyInputs = computed((): PanelInput[] => {
    const preset = activePreset.value
    const key = settingsKey.value
    if (preset?.backend !== 'comfyui') return []
    return preset.settings.filter(isComfyInput).map((input) => {
      const reference = inputReference(input)
      // A copy of its own, so whoever holds an entry reads back what he wrote even after the list
      // was made anew.
      let value = startValue(input, savedInputs.value?.[reference])
      // The options stay empty until the host has answered; their arrival rebuilds the list.
      return {
        ...input,
        ...(input.type === 'model' && { options: modelOptionsByType.value.get(input.modelType!) ?? [] }),
        reference,
        get current() {
          return value
        },
        set current(next) {
          value = next
          // Another preset may be active by now.
          saveInput(reference, next, key)
        },
      }
    })
  })

  const findInput = (nodeTitle: string, nodeInput: string) =>
    comfyInputs.value.find((input) => input.nodeTitle === nodeTitle && input.nodeInput === nodeInput)

  return {
    hydrate,
    settingsKey,
    savedInputs,
    saveInput,
    findInput,
    members: {
      activePreset,
      backend: computed(() => activePreset.value?.backend ?? 'comfyui'),
      prompt,
      seed,
      inferenceSteps,
      width,
      height,
      batchSize,
      negativePrompt,
      safetyCheck,
      showPreview,
      settingsPerPreset,
      comfyInputsPerPreset,
      comfyInputs,
      settingIsRelevant,
      isModifiable,
      requiresUserPrompt: computed(() => !activePreset.value || isModifiable('prompt')),
      resetActivePresetSettings,
    },
    loadSettingsForActivePreset,
  }
}

function startValue(input: ComfyInput, saved: Value | undefined): Value | undefined {
  // With a locked default of 0.9, a saved 0.1 is ignored.
  const isLocked = input.nodeTitle === SAFETY_NODE_TITLE && !input.modifiable
  const value = (isLocked ? undefined : saved) ?? input.defaultValue
  // `||` is meant here: an optional model saved as empty text becomes the `None` entry, which the
  // list of options has too.
  return input.type === 'model' && input.optional ? value || OPTIONAL_MODEL_NONE : value
}

/** The model files that each kind of input can choose from: those the preset needs, then all that are there. */
function useModelOptions(activePreset: ComputedRef<ComfyUiPreset | null>) {
  // A `Map`, because model kinds come from presets and one called `__proto__` must be an ordinary
  // key.
  const options = shallowRef(new Map<string, string[]>())
  // Numbers the lookups, so that one overtaken by a later preset can tell and drop its result.
  let lastStarted = 0

  watch(
    activePreset,
    async (preset) => {
      const run = (lastStarted += 1)
      const inputs = preset?.backend === 'comfyui' ? preset.settings.filter(isComfyInput) : []
      const found = new Map<string, string[]>()
      for (const { type, modelType, optional } of inputs) {
        if (type !== 'model' || modelType === undefined) continue
        const models = found.get(modelType) ?? (await listModels(modelType, preset!))
        // Inputs of the same kind share one array. The check keeps a second optional input from
        // adding `None` again.
        if (optional && models[0] !== OPTIONAL_MODEL_NONE) models.unshift(OPTIONAL_MODEL_NONE)
        found.set(modelType, models)
      }
      // A later preset may have been quicker.
      if (run === lastStarted) options.value = found
    },
    { immediate: true },
  )
  return options
}

async function listModels(type: string, { requiredModels = [] }: ComfyUiPreset): Promise<string[]> {
  const required = requiredModels
    .filter((model) => model.type === type)
    .map(({ model }) => requiredModelToComfyUIName(model))
  // If the host can't list the files, the required models can still be chosen.
  const onDisk = await hostApi.getComfyUIModels(type).catch((error: unknown) => {
    console.error('Failed to load ComfyUI models', type, error)
    return []
  })
  // Names are brought to one spelling before the set drops duplicates, so
  // `own/repo/sub/a.safetensors` and `own---repo/sub/a.safetensors` become one option. A set keeps
  // the order of insertion, which puts required models first.
  return [...new Set([...required, ...onDisk].map(normalizeComfyUIModelName))]
}

/** Masks, composites and films that are held as text stay in memory: they would make the preferences file huge. */
function withoutPixels(section: Record<string, unknown>): Record<string, unknown> {
  const inputs = Object.entries((section.comfyInputsPerPreset ?? {}) as Record<string, SavedValues | undefined>)
  const isKept = (value: unknown) => !(typeof value === 'string' && /^data:(image|video)\//.test(value))
  // Builds new objects and leaves the given ones alone: the panel goes on showing the picture that
  // the file doesn't get.
  return {
    ...section,
    comfyInputsPerPreset: Object.fromEntries(
      inputs.flatMap(([key, values]) =>
        values ? [[key, Object.fromEntries(Object.entries(values).filter(([, value]) => isKept(value)))]] : [],
      ),
    ),
  }
}
