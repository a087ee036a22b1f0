/**
 * The preset catalogue: shipped presets and the user's, loaded in halves so that reloading one never makes the other vanish
 * for a moment; a selector whose preset leaves the list picks another one at once. Part of the presets store.
 */
import { computed, ref, shallowRef } from 'vue'
import type { Preset, PresetFile, UpdatePresetsFromDravixResult } from '../../../common/types/preset.ts'
import { presetToMode } from '../../lib/presets/modes.ts'
import { hasView } from '../../parts/parts.ts'
import { developerMode } from '../settings/debugSettings.ts'
import { keepVariants } from './variants.ts'

export function setUpCatalog() {
  const builtIn = shallowRef<Preset[]>([])
  const users = shallowRef<Preset[]>([])
  const developers = shallowRef<Preset[]>([])
  /** In load order; a user's preset stands where the shipped one of its name stood. */
  const presets = computed(() => [...merge(builtIn.value, users.value), ...developers.value].filter(leadsSomewhere))
  /** Tells an empty catalogue from one that hasn't arrived. */
  const catalogLoaded = ref(false)

  const readBuiltIn = () => readHalf(() => hostApi.reloadPresets(), 'Failed to parse preset file:')
  const readUsers = () => readHalf(() => hostApi.loadUserPresets(), 'Failed to parse user preset file:')

  async function loadPresetsFromFiles(): Promise<void> {
    builtIn.value = (await readBuiltIn()) ?? builtIn.value
  }

  async function loadUserPresets(): Promise<void> {
    users.value = (await readUsers()) ?? users.value
  }

  /** Both halves in one change of the list. */
  async function reloadAfterProductModeChange(): Promise<void> {
    const [shipped, own, dev] = await Promise.all([readBuiltIn(), readUsers(), readDevelopers()])
    developers.value = dev
    builtIn.value = shipped ?? builtIn.value
    users.value = own ?? users.value
    catalogLoaded.value = true
  }

  async function loadPresetsFromDravix(): Promise<UpdatePresetsFromDravixResult> {
    const answer = await hostApi
      .updatePresetsFromDravixRepo()
      .catch((error: unknown): UpdatePresetsFromDravixResult => {
        console.error('The presets could not be updated:', error)
        return { result: 'error' }
      })
    await reloadAfterProductModeChange()
    return answer
  }

  async function addPreset(preset: unknown): Promise<boolean> {
    const valid = await validate(preset)
    if (!valid) {
      console.error('Cannot add invalid preset')
      return false
    }
    if (!(await hostApi.saveUserPreset(JSON.stringify(valid, null, 2)))) return false
    await loadUserPresets()
    return true
  }

  /** A shipped preset of that name shows again. */
  async function removeUserPreset(name: string): Promise<boolean> {
    if (!(await hostApi.deleteUserPreset(name))) return false
    users.value = users.value.filter((preset) => preset.name !== name)
    return true
  }

  return {
    presets,
    catalogLoaded,
    loadPresetsFromFiles,
    loadUserPresets,
    reloadAfterProductModeChange,
    loadPresetsFromDravix,
    addPreset,
    removeUserPreset,
  }
}

/** Nobody else's window loads them. */
async function readDevelopers(): Promise<Preset[]> {
  return developerMode() ? (await import('./devPresets.ts')).loadDevPresets() : []
}

/** Absent when the half can't be read: what there was stays. */
async function readHalf(read: () => Promise<PresetFile[]>, complaint: string): Promise<Preset[] | undefined> {
  try {
    const presets = await Promise.all((await read()).map((file) => parse(file, complaint)))
    return presets.filter((preset) => preset !== undefined)
  } catch (error) {
    console.error('The presets could not be loaded:', error)
    return undefined
  }
}

async function parse(file: PresetFile, complaint: string): Promise<Preset | undefined> {
  // An address would tell its server whenever the preset is listed.
  const withImage = (preset: Preset) =>
    preset.image?.startsWith('data:') ? preset : { ...preset, image: file.image ?? undefined }
  try {
    const valid = file.preset ?? (await validate(JSON.parse(file.content)))
    if (!valid) return undefined
    const preset = withImage(valid)
    if (file.variants) keepVariants(preset, file.variants.map(withImage))
    return preset
  } catch (error) {
    console.error(complaint, error)
    return undefined
  }
}

/** The window starts without the schemas: the main process has checked what it sends. */
async function validate(preset: unknown): Promise<Preset | undefined> {
  const { validatePreset } = await import('../../../common/lib/presets/validatePreset.ts')
  return validatePreset(preset)
}

/** Presets are shipped ahead of the views that open them. */
function leadsSomewhere(preset: Preset): boolean {
  return hasView(presetToMode(preset))
}

function merge(builtIn: Preset[], users: Preset[]): Preset[] {
  const waiting = new Map(users.map((preset) => [preset.name, preset]))
  const replaced = new Set<string>()
  const shipped = builtIn.flatMap((preset) => {
    const own = waiting.get(preset.name)
    waiting.delete(preset.name)
    if (own) replaced.add(preset.name)
    return own ?? (replaced.has(preset.name) ? [] : preset)
  })
  return [...shipped, ...waiting.values()]
}
