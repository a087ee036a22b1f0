/**
 * The main process's own presets, validated and ready to run: those that its tools name, and those that a locked
 * Shared Use station is held to. Reading them means reading every file and picture, so the result is kept until
 * somebody changes what it was made from and says so.
 */
import { isRecord } from '../../common/lib/isRecord.ts'
import { presetToRun } from '../../common/lib/presets/applyVariant.ts'
import { PresetSchema, type ChatPreset, type ComfyUiPreset, type PresetFile } from '../../common/types/preset.ts'
import type { PresetLoadConfig } from '../kernel/settings/productModes.ts'
import type { Log } from '../observability/log.ts'
import { PRESET_LOG_SOURCE, loadPresetFiles, readUserPresets } from './presetFiles.ts'

/** By preset name. */
export interface PresetCatalog {
  comfy: Map<string, ComfyUiPreset>
  chat: Map<string, ChatPreset>
}

interface PresetCatalogDeps {
  userPresetsDir(): string
  /** Instant workflows for developers. */
  devPresets: readonly ComfyUiPreset[]
  log: Pick<Log, 'warn'>
}

interface PresetCatalogMemo {
  /** The kept catalogue, whatever configuration it was made with; else a new one. */
  getPresetCatalog(config: PresetLoadConfig, includeDevPresets: boolean): Promise<PresetCatalog>
  invalidatePresetCatalog(): void
}

export function createPresetCatalog({ userPresetsDir, devPresets, log }: PresetCatalogDeps): PresetCatalogMemo {
  let memo: Promise<PresetCatalog> | undefined

  async function build(config: PresetLoadConfig, includeDevPresets: boolean): Promise<PresetCatalog> {
    const [shipped, own] = await Promise.all([loadPresetFiles(config, log), readUserPresets(userPresetsDir(), log)])
    return buildPresetCatalog([...shipped, ...own.values()], log, includeDevPresets ? devPresets : [])
  }

  return {
    getPresetCatalog(config, includeDevPresets) {
      if (memo) return memo
      const built = build(config, includeDevPresets)
      memo = built
      // A failure isn't kept: the next caller tries again.
      built.catch(() => {
        if (memo === built) memo = undefined
      })
      return built
    },
    invalidatePresetCatalog() {
      memo = undefined
    },
  }
}

/** A later file replaces an earlier one of the same preset name; what isn't a preset is skipped with a warning. */
export function buildPresetCatalog(
  files: PresetFile[],
  log: Pick<Log, 'warn'>,
  devPresets: readonly ComfyUiPreset[] = [],
): PresetCatalog {
  const catalog: PresetCatalog = { comfy: new Map(), chat: new Map() }
  for (const { content } of files) {
    const preset = parsePreset(content, log)
    if (preset?.type === 'comfy') catalog.comfy.set(preset.name, preset)
    else if (preset) catalog.chat.set(preset.name, preset)
  }
  for (const preset of devPresets) catalog.comfy.set(preset.name, preset)
  return catalog
}

/** One workflow with a variant applied (the first when none is named), as a copy that the caller may change. */
export function resolveComfyEntry(catalog: PresetCatalog, name: string, variant?: string): ComfyUiPreset | undefined {
  const preset = catalog.comfy.get(name)
  return preset && presetToRun(preset, variant)
}

function parsePreset(content: string, log: Pick<Log, 'warn'>) {
  let input: unknown
  try {
    input = JSON.parse(content)
  } catch (error) {
    log.warn(`Skipping preset file that failed to parse: ${error}`, PRESET_LOG_SOURCE)
    return undefined
  }
  const result = PresetSchema.safeParse(input)
  if (result.success) return result.data
  const name = isRecord(input) && typeof input.name === 'string' ? input.name : '<unnamed>'
  const issues = result.error.issues.slice(0, 3).map((issue) => `${issue.path.join('.')}: ${issue.message}`)
  log.warn(`Skipping invalid preset "${name}": ${issues.join('; ')}`, PRESET_LOG_SOURCE)
  return undefined
}
