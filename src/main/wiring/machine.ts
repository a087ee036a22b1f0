/** What is on this machine: presets, models and GPUs, from the disk to the rows that the window calls. */
import type { LocalSettings } from '../../common/types/settings.ts'
import type { DemoProfile } from '../../common/types/sharedUse.ts'
import { classifyDetectedDevices, detectGpuHardwareDevices } from '../adapters/hardware/hardwareDiscovery.ts'
import { resolveModels } from '../adapters/install/versionCatalog.ts'
import { buildInfo } from '../kernel/build/buildInfo.ts'
import { modesDir } from '../kernel/resources/resourcesRoot.ts'
import { createProductModes } from '../kernel/settings/productModes.ts'
import { openModelFolders, type ModelFoldersOptions } from '../models/modelFolders.ts'
import { appLoggerInstance as log } from '../observability/appLogger.ts'
import { createPresetCatalog } from '../presets/presetCatalog.ts'
import { loadPresetFiles, readPresetsFromDir } from '../presets/presetFiles.ts'
import { presetFilesForWindow, withPreset } from '../presets/presetPolicy.ts'
import { deleteUserPreset, saveUserPreset, userPresetsDir } from '../presets/userPresets.ts'
import { buildCoreHardwareRegistry } from '../rows/devices.ts'
import { buildCoreModelsRegistry, type CoreModelsDeps } from '../rows/models.ts'
import { buildCorePresetsRegistry, type CorePresetsDeps } from '../rows/presets.ts'

/**
 * Joins GPU detection, model folders and presets into the rows that the window calls. Product
 * modes and the preset catalog are created once at module level, because Shared Use and the
 * settings rows work with the same instances. Presets take two paths: the window gets files that
 * are filtered by the current settings and demo profile, while the main process reads its own
 * through the catalog. Whatever changes presets has to invalidate that catalog, so the preset rows
 * receive the function for it.
 */
export interface MachineDeps
  extends
    Pick<CoreModelsDeps, 'revealInFolder' | 'comfyUiModels'>,
    Pick<CorePresetsDeps, 'filterPartnerPresets' | 'updateDravixPresets'>,
    Pick<ModelFoldersOptions, 'tellUser'> {
  /** The live record. */
  settings: LocalSettings
  /**
   * `null` while no profile is loaded. It is a function because the profile can be replaced during
   * the run.
   */
  getDemoProfile(): DemoProfile | null
}

export const productModes = createProductModes({ modesDir: modesDir(), log })

/** The main process's own presets; whoever changes what they are made from invalidates them. */
export const presetCatalog = createPresetCatalog({ userPresetsDir, devPresets: [], log })

/**
 * `tellUser` is taken out for the model folders alone; the other dependencies go on to all three
 * groups of rows.
 */
export function machineRegistries({ tellUser, ...deps }: MachineDeps) {
  const folders = openModelFolders({ log, tellUser })
  const { loadProductModeConfigs } = productModes
  return {
    ...buildCoreHardwareRegistry({
      ...deps,
      // The wrapper passes no arguments on, whatever the row calls it with.
      detectGpuHardwareDevices: () => detectGpuHardwareDevices(),
      classifyDetectedDevices,
      loadProductModeConfigs,
      log,
    }),
    ...buildCoreModelsRegistry({ ...deps, folders, resolveModels, version: buildInfo().productVersion, log }),
    ...buildCorePresetsRegistry({
      ...deps,
      getPresetLoadConfig: productModes.getPresetLoadConfig,
      // Settings and profile are read at each request, so a switch of Shared Use shows in the next
      // list. The policy runs over the files first and `withPreset` over its result. `map` also
      // hands over an index, which a second parameter of `withPreset` would receive.
      filesForWindow: (files) => presetFilesForWindow(files, deps.settings, deps.getDemoProfile()).map(withPreset),
      loadPresetFiles: (config) => loadPresetFiles(config, log),
      userPresets: {
        folder: userPresetsDir,
        // Reading gives entries under keys; the window gets just the values as an array, in the
        // order in which they were read.
        load: async (folder) => [...(await readPresetsFromDir(folder, log)).values()],
        save: saveUserPreset,
        delete: deleteUserPreset,
      },
      invalidatePresetCatalog: presetCatalog.invalidatePresetCatalog,
      log,
    }),
  }
}
