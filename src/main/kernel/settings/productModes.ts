/**
 * The product modes: folders of the shipped `modes` tree that hold a `mode.json`. `base` is no mode; it holds what all
 * modes start from. Everything is read afresh at each call, since a preset update or a settings change replaces it.
 */
import { existsSync, readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import {
  ProductModeFileSchema,
  resolveProductMode,
  type LocalSettings,
  type ProductModeFile,
} from '../../../common/types/settings.ts'
import type { Log } from '../../observability/log.ts'

/** Where the shipped presets of a product mode lie, and what the mode takes of the base ones. */
export interface PresetLoadConfig {
  baseDir: string
  modeDir: string
  /** Searched for a preset's picture after its own folder. */
  imageFallbackDirs: string[]
  /** File names without their ending. When present, only these base presets remain. */
  includePresets?: string[]
  excludePresets: string[]
  excludeVariantBackends?: string[]
}

interface ProductModesDeps {
  modesDir: string
  log: Pick<Log, 'warn'>
}

export interface ProductModes {
  /** Every mode, in no particular order, with its device ids in lower case. One bad file empties the list. */
  loadProductModeConfigs(): ProductModeFile[]
  loadModeConfig(mode: string): ProductModeFile | undefined
  /** Where the presets of the settings' product mode lie, and which of the base ones it wants. */
  getPresetLoadConfig(settings: Pick<LocalSettings, 'productMode'>): PresetLoadConfig
  getModeDemoDir(settings: Pick<LocalSettings, 'productMode'>): string
}

const SOURCE = 'host-backend'

export function createProductModes({ modesDir, log }: ProductModesDeps): ProductModes {
  const modeFile = (mode: string) => join(modesDir, mode, 'mode.json')

  function loadModeConfig(mode: string): ProductModeFile | undefined {
    if (!existsSync(modeFile(mode))) return undefined
    try {
      return readModeFile(modeFile(mode))
    } catch (error) {
      log.warn(`Failed to read mode config for ${mode}: ${error}`, SOURCE)
      return undefined
    }
  }

  return {
    loadModeConfig,

    loadProductModeConfigs() {
      try {
        const modes = readdirSync(modesDir).filter((name) => name !== 'base' && existsSync(modeFile(name)))
        return modes.map((name) => {
          const mode = readModeFile(modeFile(name))
          return {
            ...mode,
            recommendForDravixDeviceIds: mode.recommendForDravixDeviceIds.map((id) => id.toLowerCase()),
          }
        })
      } catch (error) {
        log.warn(`Failed to read product mode configs: ${error}`, SOURCE)
        return []
      }
    },

    getPresetLoadConfig(settings) {
      const mode = resolveProductMode(settings)
      const config = loadModeConfig(mode)
      return {
        baseDir: join(modesDir, 'base', 'presets'),
        modeDir: join(modesDir, mode, 'presets'),
        imageFallbackDirs: [],
        includePresets: config?.includePresets,
        excludePresets: config?.excludePresets ?? [],
        excludeVariantBackends: config?.excludeVariantBackends,
      }
    },

    getModeDemoDir: (settings) => join(modesDir, resolveProductMode(settings), 'demo'),
  }
}

function readModeFile(path: string): ProductModeFile {
  return ProductModeFileSchema.parse(JSON.parse(readFileSync(path, 'utf8')))
}
