/**
 * The choice that an all-users installation on Windows recorded in the machine's registry: whether every account shares
 * one tree of runtimes and models, and where. Any program of the user could plant such a folder, so a shared folder
 * counts only when it is local, free of links along its whole path and owned by an administrator. Everything runs
 * before the logger exists and reports to the process's error output.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { lstatSync } from 'node:fs'
import { win32 } from 'node:path'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'

export const INSTALL_CONFIG_KEY = 'HKLM\\SOFTWARE\\Zembrix'

type ModelFolderMode = 'shared' | 'per-user'

export interface InstallConfig {
  modelFolderMode: ModelFolderMode
  /** Only in a shared configuration: the parent of the shared tree's `resources` folder. */
  sharedResourcesDir?: string
  /** The folder of the installation that wrote the configuration; older installers don't tell. */
  installDir?: string
}

interface FolderStatus {
  isDirectory(): boolean
  isSymbolicLink(): boolean
}

/** The three looks at the outside. With a probe of one's own a configuration can be judged on any system. */
export interface InstallConfigProbe {
  registryStdout(): string | null
  ownerSid(folder: string): string | null
  lstat(folder: string): FolderStatus
}

const MAX_DEPTH = 64
const machine: InstallConfigProbe = { registryStdout: readInstallRegistryStdout, ownerSid, lstat: lstatSync }
let known: InstallConfig | null | undefined

/** The validated configuration, or null. Without a probe it is looked up once a process. */
export function readInstallConfig(probe?: InstallConfigProbe): InstallConfig | null {
  if (probe) return loadInstallConfig(probe)
  if (known === undefined) known = process.platform === 'win32' ? loadInstallConfig(machine) : null
  return known
}

function loadInstallConfig(probe: InstallConfigProbe): InstallConfig | null {
  const stdout = probe.registryStdout()
  if (!stdout) return null
  const recorded = parseInstallRegistry(stdout)
  const installDir = recorded.installDir ? normalizeLocalAbsolutePath(recorded.installDir) : undefined
  if (installDir === null) {
    console.error('[installConfig] ignoring machine install config: installDir is not local')
    return null
  }
  const origin = installDir ? { installDir } : {}
  const mode = recorded.modelFolderMode
  if (mode === 'per-user') return { modelFolderMode: mode, ...origin }
  if (mode !== 'shared') {
    if (mode) console.error(`[installConfig] ignoring machine install config: unknown mode "${mode}"`)
    return null
  }
  const shared = checkSharedFolder(recorded.sharedResourcesDir ?? '', probe)
  if ('refusal' in shared) {
    console.error(`[installConfig] ignoring shared install config: ${shared.refusal}`)
    return null
  }
  return { modelFolderMode: mode, sharedResourcesDir: shared.folder, ...origin }
}

/** The owner comes last: looking it up takes a process, and a path that isn't local must not be touched at all. */
function checkSharedFolder(recorded: string, probe: InstallConfigProbe): { folder: string } | { refusal: string } {
  const folder = normalizeLocalAbsolutePath(recorded)
  if (!folder) return { refusal: 'sharedResourcesDir is not a local absolute path' }
  if (!isFreeOfLinks(folder, probe)) return { refusal: `${folder} is not a local directory` }
  const resources = win32.join(folder, 'resources')
  if (!isPlainOrMissing(resources, probe)) return { refusal: `${resources} is a link or not a directory` }
  if (!isTrustedOwnerSid(probe.ownerSid(folder))) return { refusal: `${folder} is not owned by an administrator` }
  return { folder }
}

function isFreeOfLinks(folder: string, probe: InstallConfigProbe): boolean {
  let current = folder
  for (let depth = 0; depth < MAX_DEPTH; depth += 1) {
    if (!isPlainFolder(current, probe)) return false
    const parent = win32.dirname(current)
    if (parent === current) return true
    current = parent
  }
  return false
}

function isPlainFolder(folder: string, probe: InstallConfigProbe): boolean {
  try {
    const status = probe.lstat(folder)
    return status.isDirectory() && !status.isSymbolicLink()
  } catch {
    return false
  }
}

/** A missing `resources` is created later. */
function isPlainOrMissing(folder: string, probe: InstallConfigProbe): boolean {
  try {
    probe.lstat(folder)
  } catch (error) {
    return hasErrorCode(error, 'ENOENT')
  }
  return isPlainFolder(folder, probe)
}

/** The raw text of the whole key, or null. Asked anew at each call: the Shared Use policy lives there too. */
export function readInstallRegistryStdout(): string | null {
  try {
    return execFileSync('reg.exe', ['query', INSTALL_CONFIG_KEY, '/reg:64'], {
      encoding: 'utf8',
      windowsHide: true,
      timeout: 5000,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
  } catch {
    return null
  }
}

export function parseRegistryValues(stdout: string): Map<string, string | number> {
  const values = new Map<string, string | number>()
  for (const line of stdout.split(/\r?\n/)) {
    const text = /^\s+(\S+)\s+REG_(?:EXPAND_)?SZ(?:\s+(.*))?$/.exec(line)
    if (text?.[1]) values.set(text[1], (text[2] ?? '').trim())
    const number = /^\s+(\S+)\s+REG_DWORD\s+0x([0-9a-f]+)\s*$/i.exec(line)
    if (number?.[1] && number[2]) values.set(number[1], Number.parseInt(number[2], 16))
  }
  return values
}

function parseInstallRegistry(
  stdout: string,
): Partial<Record<'modelFolderMode' | 'sharedResourcesDir' | 'installDir', string>> {
  const values = parseRegistryValues(stdout)
  const text = (name: string) => {
    const value = values.get(name)
    return typeof value === 'string' ? value : undefined
  }
  return {
    modelFolderMode: text('modelFolderMode'),
    sharedResourcesDir: text('sharedResourcesDir'),
    installDir: text('installDir'),
  }
}

/** A Windows path with a drive letter in normal form; null for shares, device forms and anything that climbs. */
export function normalizeLocalAbsolutePath(text: string): string | null {
  const path = text.trim()
  if (!path || path.includes('\0') || /^(\\\\|\/\/)/.test(path) || !/^[a-z]:[\\/]/i.test(path)) return null
  if (path.split(/[\\/]/).includes('..')) return null
  const resolved = win32.resolve(path)
  return /^[a-z]:\\/i.test(resolved) ? resolved : null
}

/** SYSTEM, the Administrators group and service identities. */
export function isTrustedOwnerSid(identity: string | null | undefined): boolean {
  const sid = identity?.trim().toUpperCase() ?? ''
  return sid === 'S-1-5-18' || sid === 'S-1-5-32-544' || /^S-1-5-80-./.test(sid)
}

/**
 * Whether the configuration belongs to the installation that is running. The machine's key outlives an all-users
 * installation, and a per-user one can't remove it. A configuration that doesn't name its folder is taken for a
 * protected installation, which is one that can't be written.
 */
export function installConfigAppliesTo(
  config: InstallConfig,
  installDir: string,
  installDirWritable: () => boolean,
): boolean {
  if (!config.installDir) return !installDirWritable()
  return comparable(config.installDir) === comparable(installDir)
}

function comparable(folder: string): string {
  return win32
    .resolve(folder.trim())
    .replace(/[\\/]+$/, '')
    .toLowerCase()
}

/** Modify for the built-in Users group, by its identifier since its name is translated, inherited by all below. */
function usersModifyIcaclsArgs(folder: string): string[] {
  return [folder, '/grant', '*S-1-5-32-545:(OI)(CI)M', '/T', '/C']
}

/** False after a failure, which is reported. */
export function grantUsersModifySync(folder: string): boolean {
  if (process.platform !== 'win32') return true
  const result = spawnSync('icacls', usersModifyIcaclsArgs(folder), { encoding: 'utf8', windowsHide: true })
  if (hasErrorCode(result.error, 'ENOENT')) return true
  if (!result.error && result.status === 0) return true
  const detail = result.error?.message ?? (result.stderr.trim() || `exit ${result.status}`)
  console.error(`[zmbx] could not grant all users write access on ${folder}: ${detail}`)
  return false
}

/** The folder reaches PowerShell through a variable, so that nothing in its name can become a command. */
function ownerSid(folder: string): string | null {
  if (process.platform !== 'win32') return null
  const command =
    '(Get-Acl -LiteralPath $env:ZMBX_TRUST_PATH).GetOwner([System.Security.Principal.SecurityIdentifier]).Value'
  try {
    const stdout = execFileSync('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', command], {
      encoding: 'utf8',
      windowsHide: true,
      timeout: 15_000,
      stdio: ['ignore', 'pipe', 'ignore'],
      env: { ...process.env, ZMBX_TRUST_PATH: folder },
    })
    return stdout.trim() || null
  } catch (error) {
    console.error('[installConfig] could not read directory owner:', error)
    return null
  }
}
