/**
 * The libraries of the Python services. They are shipped beside the code that the services share, so that a service is
 * installed and started without a network, with any Python: where a compiled part doesn't fit, its library does without.
 */
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { JUST_UNPACKED, withPatienceSync } from '../src/common/lib/patience.ts'
import { pythonCommands } from '../src/main/adapters/install/python/pythonCommands.ts'

const root = join(import.meta.dirname, '..')
const shared = join(root, 'backends', 'shared')
const requirements = join(shared, 'requirements.txt')
const packages = join(shared, 'packages')
const stamp = join(packages, '.installed-from')

export function hasServicePackages(): boolean {
  return existsSync(stamp) && readFileSync(stamp, 'utf8') === fingerprint()
}

/** Exactly those that are listed, with what they need in turn. */
export function installServicePackages(): void {
  if (hasServicePackages()) return
  const [python, ...args] = findPython('pip') ?? fail('Please install pip for Python (python3-pip), then start again.')
  console.log('Installing the packages of the services…')
  mkdirSync(join(root, '.cache'), { recursive: true })
  const unfinished = mkdtempSync(join(root, '.cache', 'service-packages-'))
  let reason = 'Is there a network?'
  try {
    const pip = ['-m', 'pip', '--disable-pip-version-check', '--no-input', 'install', '--quiet', '--no-compile']
    const options = ['--no-deps', '--require-hashes', '--target', unfinished, '--requirement', requirements]
    // A developer's settings may say that pip installs only for him, or only into an environment.
    const env = { ...process.env, PIP_REQUIRE_VIRTUALENV: '0', PIP_USER: '0' }
    // They may name another place too. On Windows the root would be that of a drive, and pip's own files may lie on another.
    const place = ['--prefix=', ...(process.platform === 'win32' ? [] : ['--root=/'])]
    const { status, stderr } = spawnSync(python, [...args, ...pip, ...options, ...place], { encoding: 'utf8', env })
    if (status === 0) {
      // Valid wherever it is copied to, and whatever the files' times are then.
      const compile = ['-m', 'compileall', '-q', '--invalidation-mode', 'unchecked-hash', unfinished]
      spawnSync(python, [...args, ...compile])
      writeFileSync(join(unfinished, '.installed-from'), fingerprint())
      rmSync(packages, { recursive: true, force: true })
      return withPatienceSync(() => renameSync(unfinished, packages), JUST_UNPACKED)
    }
    console.error(stderr)
    // The listed versions fit each other.
    if (/ResolutionImpossible/.test(stderr)) reason = "A constraint in pip's settings forbids one of them."
  } finally {
    rmSync(unfinished, { recursive: true, force: true })
  }
  fail(`Packages of the services are missing. ${reason}`)
}

/** The machine's first Python that is recent enough for the services and has these modules. */
export function findPython(...modules: string[]): [string, ...string[]] | undefined {
  const check = `import ${['sys', ...modules].join()}; sys.exit(sys.version_info < (3, 11))`
  // It answers at once when it needn't look for what was added to it.
  const quickly = modules.length > 0 ? [] : ['-S']
  return pythonCommands().find(
    ([program, ...args]) => spawnSync(program, [...args, ...quickly, '-c', check]).status === 0,
  )
}

function fail(reason: string): never {
  console.error(reason)
  process.exit(1)
}

function fingerprint(): string {
  return createHash('sha256').update(readFileSync(requirements)).digest('hex')
}
