/**
 * The partner's build of llama.cpp, which keeps on its SSD what the GPU has no room for. It reads two configuration files,
 * one for the server that chats and one for embeddings. They belong to the user: what isn't known here stays.
 */
import { existsSync } from 'node:fs'
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { basename, join, relative, sep } from 'node:path'
import { isRecord } from '../../../../common/lib/isRecord.ts'
import type { LlamaCppBuildVariant } from '../../../../common/types/services.ts'
import type { Log } from '../../../observability/log.ts'

export const LLAMACPP_SSD_OFFLOAD_CONFIG_NAME = 'nimbrel_config.json'
export const LLAMACPP_SSD_OFFLOAD_EMBEDDING_CONFIG_NAME = 'nimbrel_embedding_config.json'
/** More than its batch would end the server. */
export const TREVANE_EMBEDDING_CONTEXT_SIZE = 768
/** The runtime finds the budget by itself; any other one suits only the computer that it was made for. */
const AUTOMATIC = -1
const BUDGETS = ['cache_kv_offload_gb', 'vram_experts_cached_gb']

type Config = Record<string, unknown>

function defaultNimbrelPath(serviceFolder: string): string {
  return serviceFolder + sep
}

export function seededLlmConfig(serviceFolder: string): Config {
  return {
    common: {
      seed: '0',
      flash_attn: 'on',
      swa_full: true,
      threads: 10,
      mmap: false,
      context_shift: false,
      verbose: true,
      split_mode: 'none',
      parallel: 1,
      gpu_layers: '999',
    },
    nimbrel: {
      debug_log_path: defaultNimbrelPath(serviceFolder),
      dram_kv_offload_gb: 0,
      cache_kv_offload_gb: AUTOMATIC,
      kv_cache_resume_policy: true,
      vram_experts_cached_gb: AUTOMATIC,
    },
  }
}

/** Without any budget: it would be taken from the server that chats. */
export function seededEmbeddingConfig(serviceFolder: string): Config {
  return { nimbrel: { debug_log_path: defaultNimbrelPath(serviceFolder) } }
}

/** Brings a file of an older release up to date; the notes say what that took, and are empty when nothing did. */
export function reconcileConfig(
  config: Config,
  serviceFolder: string,
  exists: (path: string) => boolean,
): { config: Config; notes: string[] } {
  const notes: string[] = []
  const nimbrel: Config = isRecord(config.nimbrel) ? { ...config.nimbrel } : {}
  const common: Config = isRecord(config.common) ? { ...config.common } : {}
  if ('ssd_kv_offload_gb' in nimbrel) {
    nimbrel.cache_kv_offload_gb ??= nimbrel.ssd_kv_offload_gb
    delete nimbrel.ssd_kv_offload_gb
    notes.push('renamed ssd_kv_offload_gb to cache_kv_offload_gb')
  }
  if (typeof nimbrel.debug_log_path !== 'string' || !exists(nimbrel.debug_log_path)) {
    nimbrel.debug_log_path = defaultNimbrelPath(serviceFolder)
    notes.push(`reset unusable debug_log_path to ${nimbrel.debug_log_path}`)
  }
  if ('offload_path' in nimbrel) {
    delete nimbrel.offload_path
    notes.push('removed offload_path (the Nimbrel middleware detects the device)')
  }
  const hadFit = common.fit === 'off'
  if (hadFit) {
    delete common.fit
    notes.push('removed fit: off')
  }
  const isOfLlm = 'common' in config || 'kv_cache_resume_policy' in nimbrel || 'dram_kv_offload_gb' in nimbrel
  for (const budget of BUDGETS) {
    const old = nimbrel[budget]
    if (old === AUTOMATIC || (old === undefined && !isOfLlm)) continue
    nimbrel[budget] = AUTOMATIC
    notes.push(old === undefined ? `set ${budget} to -1` : `set ${budget} from ${JSON.stringify(old)} to -1`)
  }
  if (notes.length === 0) return { config, notes }
  const { common: _, ...rest } = config
  const others = hadFit && Object.keys(common).length === 0 ? rest : config
  return { config: { ...others, ...(hadFit && others === config && { common }), nimbrel }, notes }
}

/** The first mention of a configuration file names ours, and there is no other. */
export function withConfigFileArg(args: string[], path: string): string[] {
  const flag = '--config-file'
  const result: string[] = []
  let isSet = false
  for (let index = 0; index < args.length; index += 1) {
    const arg = args[index]!
    if (arg !== flag && !arg.startsWith(`${flag}=`)) {
      result.push(arg)
      continue
    }
    if (!isSet) result.push(...(arg === flag ? [flag, path] : [`${flag}=${path}`]))
    isSet = true
    const next = args[index + 1]
    if (arg === flag && next !== undefined && !next.startsWith('-')) index += 1
  }
  return isSet ? result : [...result, flag, path]
}

const BUILD = '[A-Z0-9]+\\.\\d+'

export function ssdOffloadBuildFromUrl(url: string): string | undefined {
  return new RegExp(`Nimbrel_(${BUILD})_`).exec(url)?.[1]
}

/** As its program is stamped: the partner's build, a slash, and that of llama.cpp. */
export function ssdOffloadBuildFromProductVersion(text: string): string | undefined {
  return new RegExp(`^\\s*(${BUILD})\\s*/`).exec(text)?.[1]
}

export function getModelServerEnvAdditions(variant: LlamaCppBuildVariant): Record<string, string> {
  return variant === 'ssd-offload' ? { GGML_VK_DISABLE_F16: '1' } : {}
}

interface OffloadConfigOptions {
  serviceFolder: string
  /** What the first file was called by an older build. */
  legacyName?: string
  log: Log
  source: string
}

/** Writes what is missing and mends what is old. Never fails: the server says what it can't use. */
export async function prepareOffloadConfigs({ serviceFolder, legacyName, log, source }: OffloadConfigOptions) {
  const seeds: [name: string, seed: Config][] = [
    [LLAMACPP_SSD_OFFLOAD_CONFIG_NAME, seededLlmConfig(serviceFolder)],
    [LLAMACPP_SSD_OFFLOAD_EMBEDDING_CONFIG_NAME, seededEmbeddingConfig(serviceFolder)],
  ]
  for (const [name, seed] of seeds) {
    const path = join(serviceFolder, name)
    try {
      await mkdir(serviceFolder, { recursive: true })
      const legacy = legacyName && join(serviceFolder, legacyName)
      if (legacy && name === LLAMACPP_SSD_OFFLOAD_CONFIG_NAME && existsSync(legacy) && !existsSync(path))
        await rename(legacy, path)
      if (!existsSync(path)) {
        await writeFile(path, `${JSON.stringify(seed, null, 2)}\n`)
        continue
      }
      const stored: unknown = JSON.parse(await readFile(path, 'utf8'))
      if (!isRecord(stored)) throw new Error(`${name} holds no settings`)
      const { config, notes } = reconcileConfig(stored, serviceFolder, existsSync)
      if (notes.length === 0) continue
      await writeFile(path, `${JSON.stringify(config, null, 2)}\n`)
      log.info(`Reconciled ${name}: ${notes.join('; ')}`, source)
    } catch (error) {
      log.warn(`Failed to reconcile SSD offload config: ${error}`, source)
    }
  }
}

/** As the server, which runs in its own folder, is told. */
export function relativeConfigPath(tree: string, path: string): string {
  return relative(tree, path) || basename(path)
}
