/**
 * Downloads a release of llama.cpp and puts it in place. The new build is unpacked beside the old one and takes its
 * place only when it is complete, so an installation that fails leaves the old build working.
 */
import { existsSync, renameSync } from 'node:fs'
import { mkdir, readdir, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import { JUST_UNPACKED, withPatience, withPatienceSync } from '../../../../common/lib/patience.ts'
import type { Log } from '../../../observability/log.ts'
import { linuxHasVulkanLoader } from '../../hardware/deviceDetection.ts'
import { downloadArchive, type ArchiveFormat, type DownloadOptions } from '../../install/fetchInstallArtifact.ts'
import { codeHost } from '../../install/outsideAddresses.ts'
import { binary, extract, findFile, removeTree } from '../../install/tools.ts'
import type { InstallationStep } from '../recordInstallation.ts'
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

export interface Installation {
  address: string
  archive: string
  tree: string
  log: Log
  source: string
  stopped?: AbortSignal
  /** Does it while nothing runs from the tree. */
  whileUnused(replace: () => Promise<void>): Promise<void>
}

/** Tells each step before it is done, and how the download gets on. Whoever stops listening ends the download. */
export async function* installBuild({
  address,
  archive,
  tree,
  log,
  source,
  stopped,
  whileUnused,
}: Installation): AsyncGenerator<InstallationStep> {
  yield { step: 'download', message: 'downloading LlamaCPP' }
  const abandoned = new AbortController()
  try {
    let progress: { text: string; share?: number } | undefined
    const download = downloadLlamaCpp(address, archive, {
      format: archiveFormat,
      signal: stopped ? AbortSignal.any([stopped, abandoned.signal]) : abandoned.signal,
      onProgress: (received, total) => {
        const share = total && received / total
        const text = share === undefined ? megabytes(received) : `${Math.floor(share * 100)}% of ${megabytes(total!)}`
        progress = { text, ...(share !== undefined && { share }) }
      },
    })
    for await (const _ of every(500, download)) {
      if (progress) yield { step: 'download', message: `downloading LlamaCPP: ${progress.text}`, share: progress.share }
    }
  } finally {
    abandoned.abort()
  }
  yield { step: 'download', message: 'download complete' }
  yield { step: 'extract', message: 'extracting LlamaCPP' }
  stopped?.throwIfAborted()
  await replaceTree({ archive, tree, executable: binary('llama-server'), log, source, whileUnused })
  yield { step: 'extract', message: 'extraction complete' }
}

function megabytes(bytes: number): string {
  return `${(bytes / 1024 / 1024).toFixed(0)} MB`
}

/** Comes by in this rhythm while the work runs, and fails as it does. */
async function* every(ms: number, work: Promise<void>): AsyncGenerator<void> {
  while (await Promise.race([work.then(() => false), delay(ms, true)])) yield
}

/** Fails with "Failed to download Llamacpp: <reason>" and then leaves no archive behind. */
async function downloadLlamaCpp(address: string, archive: string, options: DownloadOptions): Promise<void> {
  try {
    await rm(archive, { force: true })
    await downloadArchive(address, archive, options)
  } catch (error) {
    // A failed request says why only in its cause.
    const reason = error instanceof Error ? (error.cause ?? error) : error
    throw new Error(`Failed to download Llamacpp: ${extractMessage(reason)}`, { cause: error })
  }
}

interface Replacement extends Pick<Installation, 'archive' | 'tree' | 'log' | 'source' | 'whileUnused'> {
  executable: string
}

/** Unpacks the archive and lets the result take the tree's place. The executable ends up directly in the tree. */
async function replaceTree({ archive, tree, executable, log, source, whileUnused }: Replacement): Promise<void> {
  const unpacked = `${tree}.new`
  const previous = `${tree}.old`
  try {
    await removeTree(unpacked, log, source)
    await mkdir(unpacked, { recursive: true })
    await extract(archive, unpacked)
    await flatten(unpacked, executable)
    await removeTree(previous, log, source)
    await whileUnused(async () => {
      if (existsSync(tree)) await move(tree, previous)
      await move(unpacked, tree)
    })
  } catch (error) {
    log.error(`Failed to extract LlamaCPP: ${error}`, source)
    restoreInterruptedReplacement(tree)
    await removeTree(unpacked, log, source).catch(() => undefined)
    throw error
  }
  await removeTree(previous, log, source).catch((error) =>
    log.warn(`The previous build stays at ${previous}: ${error}`, source),
  )
}

/** Also for a replacement that the end of the application interrupted between its two renames. */
export function restoreInterruptedReplacement(tree: string): void {
  if (!existsSync(tree) && existsSync(`${tree}.old`)) withPatienceSync(() => renameSync(`${tree}.old`, tree))
}

/** Release archives hold their files in a folder of their own. */
async function flatten(tree: string, executable: string): Promise<void> {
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

function move(from: string, to: string): Promise<void> {
  return withPatience(() => rename(from, to), JUST_UNPACKED)
}
