/** Real files for tests: a folder that goes away with its test, and whole trees written and read as plain records. */
import { mkdirSync, mkdtempSync, readFileSync, readdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { onTestFinished } from 'vitest'

export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'zembrix-test-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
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
