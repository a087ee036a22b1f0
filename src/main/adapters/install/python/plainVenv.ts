/**
 * An environment without uv, for a service that needs no packages. A run from source has no uv beside it, and the
 * required service must start there too: without it the window never gets past its set-up.
 */
import { ProcessError, spawnProcessAsync } from '../osProcessHelper.ts'
import { removeVenvTree, venvInterpreterPath, venvIsUsable, venvSetting } from './venv.ts'

const oldestMinor = 11

/** Makes the environment anew from a Python 3.11 or later that the machine has. */
export async function createPlainVenv(venv: string, signal?: AbortSignal): Promise<void> {
  const python = await findPython()
  await removeVenvTree(venv)
  await spawnProcessAsync(python[0]!, [...python.slice(1), '-m', 'venv', '--without-pip', venv], {
    timeoutMs: 60_000,
    signal,
  })
}

/** False for an environment that uv made: uv's own check knows more about it. */
export function isPlainVenv(venv: string): boolean {
  return venvIsUsable(venv) && venvSetting(venv, 'uv') === undefined
}

export async function plainVenvRuns(venv: string): Promise<boolean> {
  return venvIsUsable(venv) && (await isRecentEnough([venvInterpreterPath(venv)]))
}

async function findPython(): Promise<string[]> {
  const candidates = process.platform === 'win32' ? [['py', '-3'], ['python']] : [['python3'], ['python']]
  for (const candidate of candidates) if (await isRecentEnough(candidate)) return candidate
  throw new Error(`Python 3.${oldestMinor} or later was not found. Install it and try again.`)
}

async function isRecentEnough([command, ...args]: string[]): Promise<boolean> {
  try {
    const version = await spawnProcessAsync(
      command!,
      [...args, '-c', 'import sys, venv; print(*sys.version_info[:2])'],
      { timeoutMs: 15_000 },
    )
    const [major, minor] = version.trim().split(' ').map(Number)
    return major === 3 && minor! >= oldestMinor
  } catch (error) {
    if (error instanceof ProcessError) return false
    throw error
  }
}
