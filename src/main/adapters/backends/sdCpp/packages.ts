/** The two archives of the partner's package: downloaded, or taken from a folder where the user has them already. */
import { existsSync } from 'node:fs'
import { mkdir, open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Log } from '../../../observability/log.ts'
import { downloadFailure, fetchInstallArtifact, removeDownload } from '../../install/fetchInstallArtifact.ts'
import { requireConfigured, requireSecureAddress, type PartnerPackages } from '../../install/outsideAddresses.ts'
import { saveResponse } from '../../install/patientDownload.ts'
import { sha256 } from '../../install/tools.ts'

/**
 * The four bytes that open the first entry of a zip file; verifyZip compares the start of each
 * archive with them.
 */
const ZIP_MAGIC = Buffer.from([0x50, 0x4b, 0x03, 0x04])

interface SdCppPackageFile {
  url: string
  fileName: string
  sha256?: string
}

/** The program itself, then what it needs for the GPU. */
export function sdcppPackageFiles(
  part: string,
  { baseUrl, sha256: pins }: Pick<PartnerPackages, 'baseUrl' | 'sha256'>,
  addon = 'sycl',
): SdCppPackageFile[] {
  // Encoded, so that a part number with a slash or a blank stays one path segment: 'A/1' becomes
  // 'A%2F1'. The same encoded name is used on disk and as the key of the pin.
  const name = encodeURIComponent(part)
  return [`${name}_x64.zip`, `${name}_x64_addon-${addon}.zip`].map((fileName) => ({
    url: `${baseUrl.replace(/\/+$/, '')}/${fileName}`,
    fileName,
    ...(pins[fileName] && { sha256: pins[fileName] }),
  }))
}

interface PackageFetch {
  files: SdCppPackageFile[]
  serviceFolder: string
  /** Where the user keeps archives for computers without a connection. */
  localFolder: string | null
  log: Log
  source: string
  signal?: AbortSignal
}

/** The archives in their order, each of them checked. */
export async function fetchPackages({ files, localFolder, ...fetching }: PackageFetch): Promise<string[]> {
  // One after the other, so the result keeps the order of the files and the first failure ends the
  // loop.
  const archives: string[] = []
  for (const file of files) {
    const local = localFolder && join(localFolder, file.fileName)
    // Decided for each file by itself: one archive may come from the user's folder and the other
    // from the network.
    if (local && existsSync(local)) {
      fetching.log.info(`Using ${local}`, fetching.source)
      // A local archive that fails the check is left where it is, as it belongs to the user; only
      // downloads are removed.
      await verifyZip(local, file, fetching)
      archives.push(local)
    } else archives.push(await download(file, fetching))
  }
  return archives
}

async function download(
  file: SdCppPackageFile,
  fetching: Omit<PackageFetch, 'files' | 'localFolder'>,
): Promise<string> {
  const { serviceFolder, log, source, signal } = fetching
  const { url, fileName } = file
  const target = join(serviceFolder, fileName)
  // Caught before anything on the disk is touched, so a missing base address is reported as such
  // and not as a malformed one.
  if (url.startsWith('/')) requireConfigured('', "address of the partner's image server")
  await mkdir(serviceFolder, { recursive: true })
  // What an earlier attempt left under this name goes first.
  await rm(target, { force: true })
  log.info(`Downloading ${url}`, source)
  const response = await fetchInstallArtifact(requireSecureAddress(url), undefined, signal).catch((error) => {
    throw downloadFailure(fileName, error)
  })
  if (!response.ok || !response.body) throw new Error(`Failed to download ${fileName}: HTTP ${response.status}`)
  try {
    // This is the address after redirects, which may differ from the one that was checked before
    // the request.
    requireSecureAddress(response.url)
    await saveResponse(url, response, target, { signal }).catch((error) => {
      throw downloadFailure(fileName, error)
    })
    await verifyZip(target, file, fetching)
  } catch (error) {
    // Covers a broken transfer, a stop and a failed check alike, so no partial or wrong archive
    // stays under the final name.
    await removeDownload(target)
    throw error
  }
  return target
}

async function verifyZip(
  path: string,
  { fileName, sha256: pinned }: SdCppPackageFile,
  { log, source }: Pick<PackageFetch, 'log' | 'source'>,
): Promise<void> {
  const file = await open(path)
  try {
    // A file of fewer than four bytes shows in bytesRead; the rest of the buffer would just stay
    // zero.
    const { buffer, bytesRead } = await file.read(Buffer.alloc(4), 0, 4, 0)
    if (bytesRead < 4 || !buffer.equals(ZIP_MAGIC)) throw new Error(`${fileName}: not a zip archive`)
  } finally {
    await file.close()
  }
  // Without a pin the first four bytes are all that is checked, and the archive is accepted with a
  // warning.
  if (!pinned) return log.warn(`No pinned sha256 for ${fileName}`, source)
  const actual = await sha256(path)
  // Compared as exact text, so a pin has to be written in the same letter case as the computed
  // digest.
  if (actual !== pinned) throw new Error(`${fileName}: sha256 is ${actual}, the shipment lists ${pinned}`)
}
