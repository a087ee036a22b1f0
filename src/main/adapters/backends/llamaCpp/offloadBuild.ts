/** The partner's build of llama.cpp in this installation: its package, its configuration files and its service of Windows. */
import { existsSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import type { Log } from '../../../observability/log.ts'
import { removeDownload, type DownloadOptions } from '../../install/fetchInstallArtifact.ts'
import {
  offloadPackage,
  requireConfigured,
  requireSecureAddress,
  type OffloadPackage,
} from '../../install/outsideAddresses.ts'
import { runCommand } from '../../install/processes/osProcessHelper.ts'
import { sha256 } from '../../install/tools.ts'
import { downloadLlamaCpp } from './releases.ts'
import {
  LLAMACPP_SSD_OFFLOAD_CONFIG_NAME,
  LLAMACPP_SSD_OFFLOAD_EMBEDDING_CONFIG_NAME,
  prepareOffloadConfigs,
  relativeConfigPath,
  ssdOffloadBuildFromUrl,
} from './ssdOffload.ts'
import { configureOffloadService, readInstalledOffloadBuild, stopOffloadRuntime } from './ssdOffloadWindows.ts'
import { getActiveLlamaCppExePath, getLlamaCppDirForVariant, LLAMACPP_SSD_OFFLOAD_PROCESS_NAME } from './variants.ts'

/** What this does to the computer; tests replace it. */
export interface OffloadEffects {
  platform: NodeJS.Platform
  run: typeof runCommand
  package: OffloadPackage
}

const realEffects: OffloadEffects = { platform: process.platform, run: runCommand, package: offloadPackage }

export function createOffloadBuild(serviceFolder: string, name: string, log: Log, effects = realEffects) {
  const { platform, run, package: shipped } = effects
  const tree = getLlamaCppDirForVariant(serviceFolder, 'ssd-offload')
  const standardTree = getLlamaCppDirForVariant(serviceFolder, 'standard')
  const isWindows = platform === 'win32'
  const system = { name, log, run }

  // An older release unpacked it where the standard build belongs.
  if (isWindows && !existsSync(tree) && existsSync(join(standardTree, LLAMACPP_SSD_OFFLOAD_PROCESS_NAME))) {
    try {
      renameSync(standardTree, tree)
      log.info('Migrated Trevane Llama.cpp from llama-cpp/ to llama-cpp-trevane/', name)
    } catch (error) {
      log.warn(`Trevane directory migration skipped: ${error}`, name)
    }
  }

  return {
    /** As its servers, which run in the build's own folder, are told. */
    configs: {
      llm: relativeConfigPath(tree, join(serviceFolder, LLAMACPP_SSD_OFFLOAD_CONFIG_NAME)),
      embedding: relativeConfigPath(tree, join(serviceFolder, LLAMACPP_SSD_OFFLOAD_EMBEDDING_CONFIG_NAME)),
    },
    async prepareConfigs(): Promise<void> {
      // Its programs run nowhere else.
      if (!isWindows) return
      await prepareOffloadConfigs({ serviceFolder, legacyName: shipped.legacyConfigName, log, source: name })
    },

    /** Fails at once in a build of this application that doesn't know all of the package. */
    requirePackage(): string {
      const address = requireConfigured(shipped.address, 'address of the SSD-offload package')
      requireConfigured(shipped.sha256, 'checksum of the SSD-offload package')
      requireConfigured(shipped.createScript && shipped.deleteScript, "scripts for the partner's Windows service")
      return requireSecureAddress(address)
    },
    async download(address: string, archive: string, options: Omit<DownloadOptions, 'format'>): Promise<void> {
      await downloadLlamaCpp(address, archive, options)
      const actual = await sha256(archive)
      if (actual === shipped.sha256) return
      await removeDownload(archive)
      throw new Error(`The SSD-offload package isn't the one that this release was made for (sha256 ${actual})`)
    },
    async configureService(): Promise<void> {
      if (isWindows) await configureOffloadService(tree, shipped, system)
    },
    /** Whatever of it runs from these folders, which are about to go. */
    async stopRuntime(trees = [tree, standardTree]): Promise<void> {
      if (isWindows) await stopOffloadRuntime(trees, shipped, system)
    },
    tree,
    async isOutdated(): Promise<boolean> {
      const wanted = ssdOffloadBuildFromUrl(shipped.address)
      if (!isWindows || !wanted) return false
      const installed = await readInstalledOffloadBuild(getActiveLlamaCppExePath(serviceFolder, 'ssd-offload'), system)
      if (!installed || installed === wanted) return false
      log.info(`Nimbrel build ${installed} is to be replaced with ${wanted}`, name)
      return true
    },
  }
}
