/**
 * Fills a writable resources root from the installation, once for each version of the application. What only the root
 * holds (runtimes, models, logs) is never touched. The marker is written last, so a seeding that was cut short runs
 * again at the next start.
 */
import {
  chmodSync,
  constants,
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
  type Dirent,
} from 'node:fs'
import { join } from 'node:path'
import { withPatienceSync } from '../../../common/lib/patience.ts'

const SEED_MARKER = '.zmbx-seed-version'

/** These keep their names, ending included, on every system. */
const EXECUTABLE_RESOURCE_FILES = ['uv.exe', 'uvw.exe', 'uvx.exe']

/** Rewritten by the application where it finds them, so a new version must leave the user's copy alone. */
const USER_EDITED_FILES = new Set(['settings.json', 'model_config.json', 'mcp.json'])

/** A copied runtime would look installed and not run. */
const NEVER_COPIED = new Set(['.venv', 'python-interpreter'])

interface Seeding {
  from: string
  to: string
  version: string
  /** Given when all accounts share the root; then each user has a configuration of their own elsewhere. */
  grantAllUsers?: (folder: string) => boolean
}

export function seedResources({ from, to, version, grantAllUsers }: Seeding) {
  if (seededVersion(to) === version) {
    refreshExecutables(from, to)
    return
  }
  mkdirSync(to, { recursive: true })
  // Before the copy, so that every file inherits it, and after it for what was there already.
  grantAllUsers?.(to)
  copyFolder(
    from,
    to,
    (entry) => !grantAllUsers && USER_EDITED_FILES.has(entry.name) && existsSync(join(to, entry.name)),
  )
  grantAllUsers?.(to)
  refreshExecutables(from, to)
  writeFileSync(join(to, SEED_MARKER), version)
}

function seededVersion(root: string): string | undefined {
  try {
    return readFileSync(join(root, SEED_MARKER), 'utf8').trim()
  } catch {
    return undefined
  }
}

function copyFolder(from: string, to: string, isKept: (entry: Dirent) => boolean = () => false) {
  mkdirSync(to, { recursive: true })
  for (const entry of readdirSync(from, { withFileTypes: true })) {
    const [source, target] = [join(from, entry.name), join(to, entry.name)]
    if (isKept(entry) || NEVER_COPIED.has(entry.name)) continue
    if (entry.isDirectory()) copyFolder(source, target)
    else if (entry.isSymbolicLink()) replaceFile(target, (fresh) => symlinkSync(readlinkSync(source), fresh))
    // What a read-only image holds is write-protected; the copy is there to be worked with.
    else if (entry.isFile()) replaceFile(target, (fresh) => copyFile(source, fresh, statSync(source).mode | 0o200))
  }
}

/** Made beside the old file and put in its place at once: that may be in use, write-protected, or a planted link. */
function replaceFile(target: string, create: (fresh: string) => void) {
  const fresh = `${target}.zmbx-new`
  rmSync(fresh, { force: true })
  try {
    create(fresh)
    withPatienceSync(() => renameSync(fresh, target))
  } catch (error) {
    rmSync(fresh, { force: true })
    throw error
  }
}

function copyFile(source: string, target: string, mode: number) {
  copyFileSync(source, target, constants.COPYFILE_EXCL)
  chmodSync(target, mode)
}

/** At every start: the backends run these files, and in a shared root another account may have put its own there. */
function refreshExecutables(from: string, to: string) {
  for (const name of EXECUTABLE_RESOURCE_FILES.filter((file) => existsSync(join(from, file)))) {
    try {
      replaceFile(join(to, name), (fresh) => copyFile(join(from, name), fresh, 0o755))
    } catch {
      // In use by a running backend: the next start replaces it.
    }
  }
}
