/** Presets for the window: the shipped ones of the product mode, and the user's own. */
import { mkdir } from 'node:fs/promises'
import { isRecord } from '../../common/lib/isRecord.ts'
import { areSettingsLocked } from '../../common/lib/sharedUse/options.ts'
import type { UpdatePresetsFromDravixResult } from '../../common/types/preset.ts'
import type { presetsRows } from '../../common/types/rows/presets.ts'
import { resolveProductMode, type LocalSettings } from '../../common/types/settings.ts'
import { demand } from '../kernel/wire/answers.ts'
import type { InvokeHandlers } from '../kernel/wire/ipc.ts'
import type { Log } from '../observability/log.ts'
import type { Presets } from '../presets/presets.ts'

export interface PresetsDeps extends Pick<
  Presets,
  'getPresetLoadConfig' | 'filesForWindow' | 'loadPresetFiles' | 'userPresets' | 'invalidatePresetCatalog'
> {
  /**
   * The rows read this object when they are called, not when they are built, so a lock or
   * repository that changes in it holds from the next call on.
   */
  settings: LocalSettings
  /** Removes the presets of partners that this machine has nothing of. */
  filterPartnerPresets(baseDir: string): Promise<void>
  updateDravixPresets(
    repository: string,
    mode: string,
    variant: string,
    baseDir: string,
    modeDir: string,
  ): Promise<UpdatePresetsFromDravixResult>
  log: Pick<Log, 'info' | 'error'>
}

const SOURCE = 'host-backend'

export function buildPresetsRegistry(deps: PresetsDeps): InvokeHandlers<typeof presetsRows> {
  const { settings, userPresets, log } = deps

  /** The answer of the work, or the fallback with a line that says what failed. */
  async function orElse<Answer>(fallback: Answer, what: string, work: () => Promise<Answer>): Promise<Answer> {
    try {
      // The await is needed: without it a rejected work would leave this function before the catch
      // could log it and give the fallback.
      return await work()
    } catch (error) {
      log.error(`Failed to ${what}: ${error}`, SOURCE)
      return fallback
    }
  }

  return {
    async updatePresetsFromDravixRepo() {
      // Without a repository the row answers at once and leaves the catalogue as it is.
      if (!settings.remoteRepository) return { result: 'noUpdate' }
      const { baseDir, modeDir } = deps.getPresetLoadConfig(settings)
      const mode = resolveProductMode(settings)
      try {
        return await deps.updateDravixPresets(settings.remoteRepository, mode, 'presets', baseDir, modeDir)
      } finally {
        // In a finally, because an update that breaks off may have changed files already, and a
        // catalogue from before would no longer match them. The error still reaches the caller, as
        // this row has no fallback.
        deps.invalidatePresetCatalog()
      }
    },

    // The order matters: partner presets are filtered first, then the catalogue is invalidated,
    // then the files are read. A filter that fails is logged and the load goes on, so the window
    // still gets its presets.
    async reloadPresets() {
      const config = deps.getPresetLoadConfig(settings)
      await orElse(undefined, 'filter partner presets', () => deps.filterPartnerPresets(config.baseDir))
      deps.invalidatePresetCatalog()
      return orElse([], 'load presets', async () => deps.filesForWindow(await deps.loadPresetFiles(config)))
    },

    async getUserPresetsPath() {
      // With recursive set, missing parents are made too and a folder that exists is no error, so
      // the path in the answer can be opened at once.
      await mkdir(userPresets.folder(), { recursive: true })
      return userPresets.folder()
    },
    loadUserPresets: () =>
      orElse([], 'load user presets', async () => deps.filesForWindow(await userPresets.load(userPresets.folder()))),
    // Whatever throws in here, be it the lock, JSON that can't be parsed or the disk, is logged
    // and answered with false. The check stands before the save, so refused content is not
    // written.
    saveUserPreset: (_context, presetContent) =>
      orElse(false, 'save user preset', async () => {
        // A workflow names programs, which its run installs. The agents that a visitor keeps have none.
        demand(!areSettingsLocked(settings) || isChatPreset(presetContent), 'the settings are locked')
        const path = await userPresets.save(userPresets.folder(), presetContent)
        log.info(`Saved user preset to ${path}`, SOURCE)
        // Reached only after the save has succeeded; a failed one leaves the catalogue alone.
        deps.invalidatePresetCatalog()
        return true
      }),
    deleteUserPreset: (_context, name) =>
      orElse(false, 'delete user preset', async () => {
        const files = await userPresets.delete(userPresets.folder(), name)
        // If the list of deleted files is empty, the join gives an empty text and the line shows
        // the requested name instead.
        log.info(`Deleted user preset ${files.join(', ') || name}`, SOURCE)
        deps.invalidatePresetCatalog()
        return true
      }),
  }
}

function isChatPreset(presetContent: string): boolean {
  // Runs only while the settings are locked, since the caller's check stops early otherwise. Text
  // that is not JSON throws here, and the save is answered with false.
  const preset: unknown = JSON.parse(presetContent)
  return isRecord(preset) && preset.type === 'chat'
}
