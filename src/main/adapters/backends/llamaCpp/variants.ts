/**
 * Where the two builds of llama.cpp lie: the project's own release, and the partner's build that offloads to its SSD.
 * Each has a tree of its own in the service folder, so installing or removing one never touches the other. What is
 * ready is read from the disk at every call.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { LlamaCppBuildVariant } from '../../../../common/types/services.ts'
import type { ArchiveFormat } from '../../install/fetchInstallArtifact.ts'
import { binary } from '../../install/tools.ts'

/** The partner's runtime; its presence marks a tree as the partner's build. */
export const LLAMACPP_SSD_OFFLOAD_PROCESS_NAME = 'nmb.exe'

const treeNames: Record<LlamaCppBuildVariant, string> = { standard: 'llama-cpp', 'ssd-offload': 'llama-cpp-trevane' }

export const archiveFormat: ArchiveFormat = process.platform === 'win32' ? 'zip' : 'tar.gz'

export function getLlamaCppDirForVariant(serviceFolder: string, variant: LlamaCppBuildVariant): string {
  return join(serviceFolder, treeNames[variant])
}

export function getActiveLlamaCppExePath(serviceFolder: string, variant: LlamaCppBuildVariant): string {
  return join(getLlamaCppDirForVariant(serviceFolder, variant), binary('llama-server'))
}

export function getZipPathForVariant(
  serviceFolder: string,
  variant: LlamaCppBuildVariant,
  format: string = archiveFormat,
): string {
  return `${getLlamaCppDirForVariant(serviceFolder, variant)}.${format}`
}

export function computeVariantArtifactsReady(serviceFolder: string, variant: LlamaCppBuildVariant): boolean {
  const hasPartnerRuntime = existsSync(
    join(getLlamaCppDirForVariant(serviceFolder, variant), LLAMACPP_SSD_OFFLOAD_PROCESS_NAME),
  )
  return (
    existsSync(getActiveLlamaCppExePath(serviceFolder, variant)) && hasPartnerRuntime === (variant === 'ssd-offload')
  )
}
