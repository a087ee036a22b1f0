/** Where a release of the model server comes from: a list of addresses, of which the first that serves an archive counts. */
import { readFile, rm } from 'node:fs/promises'
import { basename } from 'node:path'
import type { BackendVersionWire } from '../../../../common/types/services.ts'
import type { Log } from '../../../observability/log.ts'
import {
  downloadFailure,
  fetchFirstInstallArtifact,
  saveArchive,
  type DownloadOptions,
  removeDownload,
} from '../../install/fetchInstallArtifact.ts'
import {
  codeHost,
  modelServer,
  modelServerStorage,
  requireConfigured,
  requireSecureAddress,
} from '../../install/outsideAddresses.ts'
import { sha256 } from '../../install/tools.ts'

interface KsrvCandidateOptions extends BackendVersionWire {
  platform: NodeJS.Platform
  /** Builds for Linux, the best first. */
  distros: string[]
  /** Where packages are stored. */
  storage: string
  /** The release downloads of the model server's repository; nothing when that isn't known. */
  releases?: string
}

export function buildKsrvCandidates(options: KsrvCandidateOptions): string[] {
  const { platform, distros, storage, releases } = options
  // Both may come from a file of the release repository, which must not choose whose programs are run.
  const version = encodeURIComponent(options.version)
  const tag = options.releaseTag && encodeURIComponent(options.releaseTag)
  const packages = `${storage}/repositories/karvex_model_server/packages`
  const weekly = tag && `${packages}/weekly/${version}.${tag}`
  if (platform === 'win32') {
    const folder = weekly || `${packages}/${version}`
    // Older storages name the package without its version.
    return [`${folder}/ksrv_windows_${version}_python_on.zip`, `${folder}/ksrv_windows_python_on.zip`]
  }
  return distros.flatMap((distro) => {
    const file = `ksrv_${distro}_${version}_python_on.tar.gz`
    const folders = [releases && `${releases}/v${version}`, weekly, `${packages}/${version}`]
    return folders.filter(Boolean).map((folder) => `${folder}/${file}`)
  })
}

/** From the text of /etc/os-release. */
export function parseUbuntuMajor(osRelease: string | undefined): number | undefined {
  const [, major] = /^VERSION_ID="?(\d+)/m.exec(osRelease ?? '') ?? []
  return major === undefined ? undefined : Number(major)
}

export function ubuntuDistroTargets(major: number | undefined): string[] {
  return major !== undefined && major >= 26 ? ['ubuntu26', 'ubuntu24'] : ['ubuntu24']
}

interface KsrvDownload extends Omit<DownloadOptions, 'format'> {
  release: Partial<BackendVersionWire>
  archive: string
  log: Log
  source: string
  pins?: Record<string, string>
}

/** Leaves the whole archive at its place, or nothing. */
export async function downloadKsrv(download: KsrvDownload): Promise<void> {
  const { release, archive, log, source, pins = modelServer.sha256, ...options } = download
  const { version, releaseTag } = release
  if (!version) throw new Error('Karvex Model Server version is not set (failed to read backend-versions.json)')
  const { platform } = process
  const candidates = buildKsrvCandidates({
    platform,
    version,
    releaseTag,
    distros: platform === 'win32' ? [] : ubuntuDistroTargets(await ubuntuMajor(log, source)),
    storage: requireConfigured(modelServerStorage(), 'address of the Karvex Model Server'),
    ...(modelServer.owner && { releases: `${codeHost()}/${modelServer.owner}/model_server/releases/download` }),
  }).map(requireSecureAddress)
  const found = await fetchFirstInstallArtifact(
    candidates,
    {
      onAttempt: (url) => log.info(`Trying KSRV download URL: ${url}`, source),
      onSkip: ({ url, status, contentType, contentLength }) =>
        log.info(
          `URL ${url} returned ${status} / content-type: ${contentType} / content-length: ${contentLength} — skipping`,
          source,
        ),
    },
    options.signal,
  ).catch((error) => {
    throw downloadFailure('KSRV', error)
  })
  if (!found) throw new Error(`Failed to download KSRV: no valid download URL found. Tried: ${candidates.join(', ')}`)
  log.info(`Downloading KSRV from ${found.url}`, source)
  requireSecureAddress(found.response.url)
  await rm(archive, { force: true })
  await saveArchive(found.url, found.response, archive, { ...options, format: platform === 'win32' ? 'zip' : 'tar.gz' })
  await checkPin(archive, basename(found.url), pins, (message) => log.warn(message, source))
}

async function checkPin(archive: string, name: string, pins: Record<string, string>, warn: (message: string) => void) {
  const pinned = pins[name]
  if (!pinned) return warn(`No pinned sha256 for ${name}`)
  const actual = await sha256(archive)
  if (actual === pinned) return
  await removeDownload(archive)
  throw new Error(`${name}: sha256 is ${actual}, this release lists ${pinned}`)
}

async function ubuntuMajor(log: Log, source: string): Promise<number | undefined> {
  try {
    return parseUbuntuMajor(await readFile('/etc/os-release', 'utf8'))
  } catch (error) {
    log.warn(`Failed to detect Ubuntu version from /etc/os-release: ${error}`, source)
  }
}
