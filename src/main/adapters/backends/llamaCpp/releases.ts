/** Where releases of llama.cpp come from, and what is in them. */
import { readdir, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { linuxHasVulkanLoader } from '../../hardware/deviceDetection.ts'
import {
  downloadArchive,
  downloadFailure,
  type ArchiveFormat,
  type DownloadOptions,
} from '../../install/fetchInstallArtifact.ts'
import { codeHost } from '../../install/outsideAddresses.ts'
import { binary, findFile } from '../../install/tools.ts'
import { move } from '../installRelease.ts'
import { archiveFormat } from './variants.ts'

function platformTag(): string {
  if (process.platform === 'darwin') return 'macos-arm64'
  if (process.platform === 'linux') return linuxHasVulkanLoader() ? 'ubuntu-vulkan-x64' : 'ubuntu-x64'
  return 'win-vulkan-x64'
}

export function releaseAddress(version: string, format: ArchiveFormat): string {
  // It may come from a file of the release repository, which must not choose whose programs are run.
  const release = encodeURIComponent(version)
  return `${codeHost()}/ggml-org/llama.cpp/releases/download/${release}/llama-${release}-bin-${platformTag()}.${format}`
}

/** Fails with "Failed to download Llamacpp: <reason>" and then leaves no archive behind. */
export async function downloadLlamaCpp(
  address: string,
  archive: string,
  options: Omit<DownloadOptions, 'format'>,
): Promise<void> {
  try {
    await rm(archive, { force: true })
    await downloadArchive(address, archive, { ...options, format: archiveFormat })
  } catch (error) {
    throw downloadFailure('Llamacpp', error)
  }
}

/** Release archives hold their files in a folder of their own. */
export async function flatten(tree: string): Promise<void> {
  const executable = binary('llama-server')
  const found = await findFile(tree, executable)
  if (!found) throw new Error(`Could not find ${executable} in extracted LlamaCPP archive`)
  if (dirname(found) === tree) return
  const folder = `${tree}.flat`
  await rm(folder, { recursive: true, force: true })
  await move(dirname(found), folder)
  for (const entry of await readdir(folder)) {
    await rm(join(tree, entry), { recursive: true, force: true })
    await move(join(folder, entry), join(tree, entry))
  }
  await rm(folder, { recursive: true })
}
