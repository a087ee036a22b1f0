/** Builds only when a source file has changed since the last build: a second start costs a listing, not a build. */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { demandClosed } from './installPackages.mjs'
import { oneAtATime } from './oneAtATime.mjs'
import { isWindows, root } from './packages.mjs'

const stamp = join(root, 'dist', '.built-from')
const sources = ['src', 'external', 'modes', 'backends', 'scripts', 'package-lock.json', 'vite.config.ts']

export async function buildIfChanged(): Promise<void> {
  const state = fingerprint()
  if (!isBuiltFrom(state)) await oneAtATime(() => isBuiltFrom(state) || build(state))
}

function isBuiltFrom(state: string): boolean {
  return existsSync(stamp) && readFileSync(stamp, 'utf8') === state
}

function build(state: string) {
  // The services run from what is built, and load libraries of their own.
  if (isWindows) demandClosed([join(root, 'release', 'resources', 'shared', 'packages')])
  console.log('Building…')
  // Under a test it is "test", which would build for developers.
  const { NODE_ENV: _, ...env } = process.env
  execFileSync(process.execPath, [join(root, 'scripts', 'build.ts')], { stdio: 'inherit', cwd: root, env })
  writeFileSync(stamp, state)
}

function fingerprint(): string {
  const hash = createHash('sha256')
  for (const source of sources) {
    const path = join(root, source)
    if (!existsSync(path)) continue
    const files = statSync(path).isDirectory()
      ? readdirSync(path, { recursive: true, withFileTypes: true })
          .filter(
            (entry) =>
              entry.isFile() &&
              !entry.name.endsWith('.test.ts') &&
              !/__pycache__|shared.packages/.test(entry.parentPath),
          )
          .map((entry) => join(entry.parentPath, entry.name))
          .sort()
      : [path]
    for (const file of files) {
      const { mtimeMs, size } = statSync(file)
      hash.update(`${file} ${mtimeMs} ${size}\n`)
    }
  }
  return hash.digest('hex')
}
