/** The presets: those that the application ships for its product mode, and the user's own. */
import { devPresets } from '../../common/lib/media/dummies/dummyPresets.ts'
import { contentPolicyOf } from '../../common/lib/sharedUse/contentPolicy.ts'
import type { PresetFile } from '../../common/types/preset.ts'
import type { LocalSettings } from '../../common/types/settings.ts'
import type { DemoProfile } from '../../common/types/sharedUse.ts'
import type { PresetLoadConfig, ProductModes } from '../kernel/settings/productModes.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import { createPresetCatalog } from './presetCatalog.ts'
import { loadPresetFiles, readUserPresets } from './presetFiles.ts'
import {
  applySharedUsePolicyToCatalog,
  listSharedUsePresets,
  presetFilesForWindow,
  withPreset,
} from './presetPolicy.ts'
import { deleteUserPreset, saveUserPreset } from './userPresets.ts'

export interface PresetsDeps extends Pick<ProductModes, 'getPresetLoadConfig'> {
  /** The machine's settings as they are now, changed in place. */
  settings: LocalSettings
  getDemoProfile(): DemoProfile | null
  userPresetsDir(): string
  isDeveloperMode(): boolean
}

export type Presets = ReturnType<typeof createPresets>

export function createPresets({
  settings,
  getPresetLoadConfig,
  getDemoProfile,
  userPresetsDir,
  isDeveloperMode,
}: PresetsDeps) {
  const catalog = createPresetCatalog({ userPresetsDir, devPresets, log })
  /** What the main process itself runs. Whoever changes what it is made from invalidates it. */
  const getPresetCatalog = () => catalog.getPresetCatalog(getPresetLoadConfig(settings), isDeveloperMode())

  return {
    getPresetCatalog,
    /** The preset of a media workflow, as Shared Use lets it run; nothing when it is hidden. */
    async offeredPreset(name: string) {
      const catalog = applySharedUsePolicyToCatalog(await getPresetCatalog(), contentPolicyOf(settings))
      return catalog.comfy.get(name)
    },
    invalidatePresetCatalog: catalog.invalidatePresetCatalog,
    listSharedUsePresets: async () => listSharedUsePresets(await getPresetCatalog()),
    getPresetLoadConfig,
    filesForWindow: (files: PresetFile[]) =>
      presetFilesForWindow(files, settings, getDemoProfile()).flatMap((file) => withPreset(file, log)),
    loadPresetFiles: (config: PresetLoadConfig) => loadPresetFiles(config, log),
    userPresets: {
      folder: userPresetsDir,
      load: async (folder: string) => [...(await readUserPresets(folder, log)).values()],
      save: saveUserPreset,
      delete: deleteUserPreset,
    },
  }
}
