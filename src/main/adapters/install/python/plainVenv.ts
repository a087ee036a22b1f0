/**
 * An environment without uv, for a service that needs no packages. A run from source has no uv beside it, and the
 * required service must start there too: without it the window never gets past its set-up.
 */
import { failure } from '../../../../common/lib/codedTexts.ts'
import { ProcessError, spawnProcessAsync } from '../processes/osProcessHelper.ts'
import { pythonCommands } from './pythonCommands.ts'
import { removeVenvTree, venvIsUsable, venvSetting } from './venv.ts'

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

/** As far as its files tell. This is asked at every start, when running Python would hold up the window. */
export function plainVenvIsUsable(venv: string): boolean {
  return venvIsUsable(venv) && isRecentEnough(venvSetting(venv, 'version') ?? '')
}

async function findPython(): Promise<string[]> {
  for (const command of pythonCommands()) if (isRecentEnough(await readVersion(command))) return command
  throw failure('install/no-program', { program: `Python 3.${oldestMinor}+` })
}

/** Empty when there is no such Python, or one that can't make environments. */
async function readVersion([command, ...args]: string[]): Promise<string> {
  try {
    return await spawnProcessAsync(
      command!,
      [...args, '-c', 'import sys, venv; print(*sys.version_info[:2], sep=".")'],
      { timeoutMs: 15_000 },
    )
  } catch (error) {
    if (error instanceof ProcessError) return ''
    throw error
  }
}

function isRecentEnough(version: string): boolean {
  const [major, minor] = version.split('.').map(Number)
  return major === 3 && minor! >= oldestMinor
}
