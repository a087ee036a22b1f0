/**
 * Packages of an apt-based distribution: which are there, and their installation through the desktop's password prompt
 * or in a terminal. Package names are constants of the calling services. Nothing here fails; callers look at the
 * packages again afterwards.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { succeeds } from '../../../common/lib/succeeds.ts'
import { ProcessError, runCommand, spawnProcessAsync } from './processes/osProcessHelper.ts'

export function hasAptGet(): Promise<boolean> {
  return succeeds(spawnProcessAsync('sh', ['-c', 'command -v apt-get']))
}

export function hasPkexec(): Promise<boolean> {
  return succeeds(spawnProcessAsync('sh', ['-c', 'command -v pkexec']))
}

/** False also for a package of which only the configuration is left. */
async function isAptPackageInstalled(name: string): Promise<boolean> {
  const status = await spawnProcessAsync('dpkg-query', ['-W', '-f=${db:Status-Status}', name]).catch(() => '')
  return status.trim() === 'installed'
}

function isAptPackageAvailable(name: string): Promise<boolean> {
  return succeeds(spawnProcessAsync('apt-cache', ['show', name]))
}

export async function getMissingPackages(names: string[]): Promise<string[]> {
  const installed = await Promise.all(names.map(isAptPackageInstalled))
  return names.filter((_, index) => !installed[index])
}

/** Releases name one library differently: of each set the first name that apt knows is taken. */
export async function resolvePackageList(alternatives: string[][], unconditional: string[] = []): Promise<string[]> {
  const chosen = await Promise.all(
    alternatives.map(async (names) => {
      const available = await Promise.all(names.map(isAptPackageAvailable))
      return names.filter((_, index) => available[index]).slice(0, 1)
    }),
  )
  return [...unconditional, ...chosen.flat()]
}

/** The script that may run before, such as `apt-get update`, must be safe to run twice. */
export async function runPkexecInstall(
  packages: string[],
  preInstall?: string,
): Promise<{ success: boolean; output: string }> {
  const script = ['export DEBIAN_FRONTEND=noninteractive', preInstall, `apt-get install -y ${packages.join(' ')}`]
    .filter(Boolean)
    .join('\n')
  try {
    const { stdout, stderr } = await runCommand('pkexec', ['bash', '-lc', script])
    return { success: true, output: `${stdout}\n${stderr}`.trim() }
  } catch (error) {
    const output = error instanceof ProcessError ? `${error.result.stdout}\n${error.result.stderr}` : String(error)
    return { success: false, output: output.trim() }
  }
}

/**
 * Settles when the terminal has closed, whatever the installation did; false when none could be opened. The user types
 * a password there, so the terminal keeps the application's own streams and session.
 */
export async function waitForTerminalInstall(packages: string[], preInstall?: string): Promise<boolean> {
  const script = [
    preInstall,
    `sudo apt-get install -y ${packages.join(' ')}`,
    'echo',
    'read -p "Press Enter to close..."',
  ]
    .filter(Boolean)
    .join('\n')
  const terminal = spawn('x-terminal-emulator', ['-e', 'bash', '-lc', script], { stdio: 'inherit' })
  return succeeds(once(terminal, 'exit'))
}

/** The packages that apt could not find, as its output names them. */
export function parseAptMissingPackages(output: string): string[] {
  const notLocated = [...output.matchAll(/^E:\s+Unable to locate package\s+(.+)$/gm)]
  const noCandidate = [...output.matchAll(/^Package (.+?) .*has no installation candidate\s*$/gm)]
  return [...new Set([...notLocated, ...noCandidate].map((match) => match[1]!.trim()))]
}
