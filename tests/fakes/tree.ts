/** Real files for tests: a folder that goes away with its tests, and whole trees written and read as plain records. */
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  readlinkSync,
  realpathSync,
  rm,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { afterAll, onTestFinished } from 'vitest'

/** For one test, or for each in `beforeEach`. */
export function temporaryFolder(): string {
  return makeFolder(onTestFinished)
}

/** For all tests of a file, which gets it while it is loaded. */
export function commonFolder(): string {
  return makeFolder(afterAll)
}

/** Without links in its path. */
function makeFolder(atEnd: (remove: () => Promise<void>) => void): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'zembrix-test-')))
  // What the tests have ended may still write there.
  atEnd(() => promisify(rm)(folder, { recursive: true, force: true, maxRetries: 5 }))
  return folder
}

/** Writes files by their path below the folder; a path that ends in "/" makes an empty folder. */
export function writeTree(root: string, files: Record<string, string>): string {
  for (const [path, content] of Object.entries(files)) {
    const target = join(root, path)
    mkdirSync(path.endsWith('/') ? target : dirname(target), { recursive: true })
    if (!path.endsWith('/')) writeFileSync(target, content)
  }
  return root
}

/** Every file below the folder with its text; links as "-> target", empty folders as a path that ends in "/". */
export function readTree(root: string, prefix = ''): Record<string, string> {
  const entries = readdirSync(join(root, prefix), { withFileTypes: true })
  if (entries.length === 0 && prefix) return { [prefix]: '' }
  return Object.assign(
    {},
    ...entries.map((entry) => {
      const name = prefix + entry.name
      if (entry.isDirectory()) return readTree(root, `${name}/`)
      return {
        [name]: entry.isFile() ? readFileSync(join(root, name), 'utf8') : `-> ${readlinkSync(join(root, name))}`,
      }
    }),
  )
}
