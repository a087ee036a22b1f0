/**
 * What the user says about models: favourites, and corrections of what a model can do. It is the top layer over every
 * other source; dropping an entry returns the model to what those say. Entries are keyed by `modelEntryId`.
 */
import { defineStore } from 'pinia'
import { shallowRef } from 'vue'
import { modelEntryId, type ModelCapabilityValues } from '../../../common/lib/models/modelLibrary.ts'
import { hasCapabilityOverrides, pickDefined } from '../../lib/models/capabilityLayers.ts'
import { makeFileBackedPreference } from '../preferences/fileBackedPreference.ts'

interface ModelPreferences {
  /** Never stored as false. */
  favorite?: boolean
  capabilities?: ModelCapabilityValues
}

export type ModelPreferencesById = Readonly<Record<string, ModelPreferences>>

export const useModelPreferences = defineStore('modelPreferences', () => {
  /** Holds no empty entries, and is replaced whole. */
  const preferences = shallowRef<ModelPreferencesById>({})
  const { init } = makeFileBackedPreference({
    section: 'modelPreferences',
    refs: { preferences },
    legacyKey: 'modelPreferences',
  })

  const get = (id: string): ModelPreferences | undefined => preferences.value[id]

  /** A field of the patch that is undefined is taken out. */
  function update(id: string, patch: ModelPreferences): void {
    const { favorite, capabilities } = { ...get(id), ...patch }
    const entry: ModelPreferences = {
      ...(favorite && { favorite }),
      ...(hasCapabilityOverrides(capabilities) && { capabilities }),
    }
    const { [id]: _replaced, ...others } = preferences.value
    preferences.value = Object.keys(entry).length > 0 ? { ...others, [id]: entry } : others
  }

  return {
    preferences,
    init,
    get,
    update,
    setFavorite: (id: string, favorite: boolean) => update(id, { favorite }),
    /** These are all of the model's corrections from now on. */
    setCapabilities: (id: string, values: ModelCapabilityValues) => update(id, { capabilities: pickDefined(values) }),
    resetCapabilities: (id: string) => update(id, { capabilities: undefined }),
    reset: (id: string) => update(id, { favorite: undefined, capabilities: undefined }),
    capabilityOverridesFor: (pathKey: string, name: string) => get(modelEntryId(pathKey, name))?.capabilities,
    flagsFor: (pathKey: string, name: string) => ({ favorite: get(modelEntryId(pathKey, name))?.favorite === true }),
  }
})
