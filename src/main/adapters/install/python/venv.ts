/**
 * Whether a virtual environment can be used by the account that runs the application, and its removal. A folder can
 * look like an environment and be none: a husk that an uninstaller left, or the environment of another account, whose
 * Python this account can't read.
 */
import { existsSync, readFileSync, readdirSync } from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { hasErrorCode } from '../../../../common/lib/hasErrorCode.ts'
import { JUST_UNPACKED, withPatience } from '../../../../common/lib/patience.ts'
import { canWrite } from '../../../kernel/resources/resourcesRoot.ts'
import { spawnProcessAsync } from '../processes/osProcessHelper.ts'
import { restoreTreeWritePermissions } from '../tools.ts'

export function venvInterpreterPath(venv: string): string {
  return process.platform === 'win32' ? join(venv, 'Scripts', 'python.exe') : join(venv, 'bin', 'python')
}

export function venvIsUsable(venv: string): boolean {
  return existsSync(venvInterpreterPath(venv)) && canWrite(venv) && baseInterpreterIsReadable(venv)
}

/** One entry of `pyvenv.cfg`, such as `home`, the folder of the Python that the environment was made from. */
export function venvSetting(venv: string, key: string): string | undefined {
  let text: string
  try {
    text = readFileSync(join(venv, 'pyvenv.cfg'), 'utf8')
  } catch {
    return undefined
  }
  const line = text.split(/\r?\n/).find((candidate) => candidate.trim().toLowerCase().startsWith(key))
  return line?.slice(line.indexOf('=') + 1).trim() || undefined
}

function baseInterpreterIsReadable(venv: string): boolean {
  const home = venvSetting(venv, 'home')
  if (!home) return true
  try {
    readdirSync(resolve(venv, home))
    return true
  } catch {
    return false
  }
}

/** Removes the folder when it is there and can't be used; tells whether it did. */
export async function removeBrokenVenv(venv: string): Promise<boolean> {
  if (!existsSync(venv) || venvIsUsable(venv)) return false
  await removeVenvTree(venv)
  return true
}

/** Makes the environment anew. When that fails, the old one is there again, if it was of any use. */
export async function replaceVenv(venv: string, install: () => Promise<void>): Promise<void> {
  const previous = previousVenv(venv)
  await removeVenvTree(previous)
  await removeVenvTree(discardedVenv(venv))
  if (venvIsUsable(venv)) await withPatience(() => rename(venv, previous), JUST_UNPACKED)
  else await removeVenvTree(venv)
  try {
    await install()
    // Removing gigabytes takes its time: cut off there, half of the old one must not come back.
    if (existsSync(previous)) await withPatience(() => rename(previous, discardedVenv(venv)), JUST_UNPACKED)
  } catch (error) {
    await removeVenvTree(venv)
    await restorePreviousVenv(venv)
    throw error
  }
  await removeDiscardedVenv(venv)
}

/** What a replacement has left, if its removal was cut off. Never fails: it goes with a later start. */
export async function removeDiscardedVenv(venv: string): Promise<void> {
  await removeVenvTree(discardedVenv(venv)).catch(() => undefined)
}

/** Also for a replacement that the end of the application interrupted. */
export async function restorePreviousVenv(venv: string): Promise<void> {
  if (!existsSync(previousVenv(venv))) return
  await removeVenvTree(venv)
  await withPatience(() => rename(previousVenv(venv), venv), JUST_UNPACKED)
}

export function previousVenv(venv: string): string {
  return `${venv}.previous`
}

function discardedVenv(venv: string): string {
  return `${venv}.discarded`
}

export async function removeVenvTree(venv: string): Promise<void> {
  if (!existsSync(venv)) return
  const unlock = async () => {
    await restoreTreeWritePermissions(venv)
    if (process.platform === 'win32') await spawnProcessAsync('attrib', ['-R', '/S', '/D', venv]).catch(() => undefined)
  }
  await unlock()
  for (let attempt = 1; ; attempt++) {
    try {
      return await rm(process.platform === 'win32' ? toWindowsLongPath(venv) : venv, { recursive: true, force: true })
    } catch (error) {
      if (attempt === 5) throw error
      if (hasErrorCode(error, 'EACCES', 'EPERM')) await unlock()
      await delay(200 * attempt)
    }
  }
}

/** The form in which Windows removes paths beyond its classic length, as packages nest them. */
export function toWindowsLongPath(path: string): string {
  if (path.startsWith('\\\\?\\')) return path
  return path.startsWith('\\\\') ? `\\\\?\\UNC\\${path.slice(2)}` : `\\\\?\\${path}`
}
