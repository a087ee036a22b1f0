/** What every installer needs of the platform: program names, removable trees, checksums, unpacking. */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { chmod, lstat, open, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { setTimeout as delay } from 'node:timers/promises'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'
import type { Log } from '../../observability/log.ts'
import { spawnProcessAsync } from './processes/osProcessHelper.ts'

export function binary(name: string): string {
  return process.platform === 'win32' ? `${name}.exe` : name
}

/** Keeps pip from following a configuration of the user's own, which may name other sources of packages. */
export const NO_PIP_CONFIG = { PIP_CONFIG_FILE: process.platform === 'win32' ? 'nul' : '/dev/null' }

/**
 * Gives the owner back the right to change a tree: release archives hold read-only folders, and removing an entry
 * needs write permission on its folder. Never fails; on Windows nothing is to be done.
 */
export async function restoreTreeWritePermissions(path: string): Promise<void> {
  if (process.platform === 'win32') return
  const status = await lstat(path).catch(() => undefined)
  // The mode of a link is that of its target, which is none of ours.
  if (!status || status.isSymbolicLink()) return
  await chmod(path, status.mode | (status.isDirectory() ? 0o700 : 0o600)).catch(() => undefined)
  if (!status.isDirectory()) return
  for (const entry of await readdir(path).catch(() => [])) await restoreTreeWritePermissions(join(path, entry))
}

const REMOVAL_PAUSE_MS = 1000

/** Virus scanners and dying processes hold files for a moment, so a removal is tried up to five times. */
export async function removeTree(path: string, log: Log, source: string): Promise<void> {
  await restoreTreeWritePermissions(path)
  for (let attempt = 1; ; attempt++) {
    try {
      return await rm(path, { recursive: true, force: true })
    } catch (error) {
      if (attempt === 5) throw error
      log.warn(`Failed to remove ${path} on attempt ${attempt}/5: ${extractMessage(error)}`, source)
      if (hasErrorCode(error, 'EACCES')) await restoreTreeWritePermissions(path)
      await delay(REMOVAL_PAUSE_MS)
    }
  }
}

export async function sha256(file: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(file), hash)
  return hash.digest('hex')
}

/** The first file of this name in the tree, depth first, in the order of the listing. */
export async function findFile(folder: string, name: string): Promise<string | undefined> {
  const entries = await readdir(folder, { withFileTypes: true })
  if (entries.some((entry) => entry.name === name && !entry.isDirectory())) return join(folder, name)
  for (const entry of entries) {
    const found = entry.isDirectory() ? await findFile(join(folder, entry.name), name) : undefined
    if (found) return found
  }
}

/** Unpacks a zip archive on Windows, a compressed tar archive elsewhere, into an existing folder and nowhere else. */
export async function extract(archive: string, folder: string): Promise<void> {
  if (process.platform !== 'win32') {
    // tar itself refuses members that lead out of the folder, by their name or through a link.
    await spawnProcessAsync('tar', ['-xf', archive, '-C', folder])
    return
  }
  const outside = (await zipEntryNames(archive)).find(leadsOutside)
  if (outside !== undefined)
    throw new Error(`Refusing to extract ${archive}: "${outside}" lies outside the archive's folder`)
  await spawnProcessAsync('powershell.exe', [
    '-NoProfile',
    '-NonInteractive',
    '-Command',
    expandArchiveCommand(archive, folder),
  ])
}

export function expandArchiveCommand(archive: string, folder: string): string {
  const quoted = (path: string) => `'${path.replaceAll("'", "''")}'`
  return `Expand-Archive -LiteralPath ${quoted(archive)} -DestinationPath ${quoted(folder)} -Force`
}

export function leadsOutside(entry: string): boolean {
  return /^[\\/]|^[A-Za-z]:/.test(entry) || entry.split(/[\\/]/).includes('..')
}

/** The names in the directory that stands at the end of every zip archive. */
export async function zipEntryNames(archive: string): Promise<string[]> {
  const file = await open(archive)
  try {
    const { size } = await file.stat()
    const read = async (position: number, length: number) =>
      (await file.read(Buffer.alloc(length), 0, length, position)).buffer
    // The closing record is 22 bytes long, behind it at most a comment of 65,535 bytes.
    const tail = await read(Math.max(0, size - 65_557), Math.min(size, 65_557))
    const end = tail.lastIndexOf(Buffer.from([0x50, 0x4b, 0x05, 0x06]))
    if (end < 0) throw new Error(`${archive} has no zip directory`)
    const directory = await read(tail.readUInt32LE(end + 16), tail.readUInt32LE(end + 12))
    const names: string[] = []
    for (let at = 0; at + 46 <= directory.length;) {
      const [name, extra, comment] = [
        directory.readUInt16LE(at + 28),
        directory.readUInt16LE(at + 30),
        directory.readUInt16LE(at + 32),
      ]
      names.push(directory.toString('utf8', at + 46, at + 46 + name))
      at += 46 + name + extra + comment
    }
    return names
  } finally {
    await file.close()
  }
}
