/**
 * Puts a downloaded release in place. The new build is unpacked beside the old one and takes its place only when it is
 * complete, so an installation that fails leaves the old build working.
 */
import { existsSync, renameSync } from 'node:fs'
import { mkdir, rename } from 'node:fs/promises'
import { JUST_UNPACKED, withPatience, withPatienceSync } from '../../../common/lib/patience.ts'
import type { Log } from '../../observability/log.ts'
import type { DownloadOptions } from '../install/fetchInstallArtifact.ts'
import { extract, removeTree } from '../install/tools.ts'
import { downloadStep, stepsDuring, type InstallationStep } from './recordInstallation.ts'

interface ReleaseInstallation {
  /** As progress and failures name it. */
  name: string
  /** Leaves the whole archive at its place, or fails. */
  download(options: Pick<DownloadOptions, 'signal' | 'onProgress'>): Promise<void>
  archive: string
  tree: string
  log: Log
  source: string
  stopped?: AbortSignal
  /** Brings what was unpacked into the form that the tree shall have; fails when it isn't that program. */
  arrange(unpacked: string): Promise<void>
  /** Does it while nothing runs from the tree. */
  whileUnused(replace: () => Promise<void>): Promise<void>
}

/** Tells each step before it is done, and how the download gets on. Whoever stops listening ends the download. */
export async function* installRelease(release: ReleaseInstallation): AsyncGenerator<InstallationStep> {
  const { name, stopped } = release
  yield { step: 'download', message: `downloading ${name}` }
  const abandoned = new AbortController()
  try {
    const signal = stopped ? AbortSignal.any([stopped, abandoned.signal]) : abandoned.signal
    yield* stepsDuring((tell) =>
      release.download({
        signal,
        onProgress: (received, total) => tell(downloadStep('download', name, received, total)),
      }),
    )
  } finally {
    abandoned.abort()
  }
  yield { step: 'download', message: 'download complete' }
  yield { step: 'extract', message: `extracting ${name}` }
  stopped?.throwIfAborted()
  await replaceTree(release)
  yield { step: 'extract', message: 'extraction complete' }
}

/** Unpacks the archive and lets the result take the tree's place. */
async function replaceTree({
  name,
  archive,
  tree,
  log,
  source,
  arrange,
  whileUnused,
}: ReleaseInstallation): Promise<void> {
  const unpacked = `${tree}.new`
  const previous = `${tree}.old`
  try {
    await removeTree(unpacked, log, source)
    await mkdir(unpacked, { recursive: true })
    await extract(archive, unpacked)
    await arrange(unpacked)
    await removeTree(previous, log, source)
    await whileUnused(async () => {
      if (existsSync(tree)) await move(tree, previous)
      await move(unpacked, tree)
    })
  } catch (error) {
    log.error(`Failed to extract ${name}: ${error}`, source)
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

export function move(from: string, to: string): Promise<void> {
  return withPatience(() => rename(from, to), JUST_UNPACKED)
}
