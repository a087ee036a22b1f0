/**
 * The Linux build of the model server is linked against libraries of fixed versions, which a newer system may not have.
 * A link beside its own libraries then leads to the nearest one there is.
 */
import { existsSync } from 'node:fs'
import { lstat, mkdir, readdir, readlink, rm, symlink } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import type { Log } from '../../../observability/log.ts'
import { ProcessError, spawnProcessAsync } from '../../install/processes/osProcessHelper.ts'

/** The names that `ldd` found no file for. */
export function parseMissingLibraries(lddOutput: string): string[] {
  return [...new Set([...lddOutput.matchAll(/^\s*(\S*\.so\S*)\s+=>\s+not found/gm)].map(([, name]) => name!))]
}

/** What `ldconfig -p` lists, by name. */
export function parseLinkerCache(output: string): Map<string, string> {
  return new Map([...output.matchAll(/^\s*(\S+) \([^)]*\) => (.+)$/gm)].map(([, name, path]) => [name!, path!.trim()]))
}

const baseOf = (name: string) => name.replace(/\.so\.\d[\d.]*$/, '')

/** The full file behind a versioned link that the package has lost. */
export function shippedLibrary(missing: string, files: string[]): string | undefined {
  const candidates = files.filter((file) => file !== missing && file.startsWith(`${baseOf(missing)}.so`))
  return candidates.reduce<string | undefined>(
    (best, file) => (best && best.length >= file.length ? best : file),
    undefined,
  )
}

export function systemLibrary(
  missing: string,
  cache: Map<string, string>,
  exists: (path: string) => boolean,
): { path: string; isRisky: boolean } | undefined {
  const there = [...cache].filter(([, path]) => exists(path))
  const find = (fits: (name: string) => boolean) => there.find(([name]) => fits(name))?.[1]
  const exact = find((name) => name === missing)
  if (exact) return { path: exact, isRisky: false }
  const base = baseOf(missing)
  for (let shorter = base; /\.\d+$/.test(shorter);) {
    shorter = shorter.replace(/\.\d+$/, '')
    const path = find(
      (name) =>
        name.startsWith(`${shorter}.so.`) ||
        (name.startsWith(`${shorter}.`) && /^\d/.test(name.slice(shorter.length + 1))),
    )
    if (path) return { path, isRisky: false }
  }
  const other = find((name) => name.startsWith(`${base}.so.`))
  return other ? { path: other, isRisky: true } : undefined
}

interface LibraryLinks {
  tree: string
  executable: string
  /** What else will be on the search path for libraries. */
  libraryFolders: string[]
  log: Log
  source: string
}

/** Fails only when the folder of the libraries can't be written. */
export async function linkMissingLibraries({ tree, executable, libraryFolders, log, source }: LibraryLinks) {
  const folder = join(tree, 'lib')
  await mkdir(folder, { recursive: true })
  await removeOldLinks(folder, tree, (message) => log.info(message, source))

  const searched = [folder, ...libraryFolders, process.env.LD_LIBRARY_PATH].filter(Boolean).join(':')
  const listed = await spawnProcessAsync('ldd', [executable], { env: { LD_LIBRARY_PATH: searched } }).catch((error) =>
    // It fails when a library is missing, and says which.
    error instanceof ProcessError && !error.result.spawnCode ? error.result.stdout + error.result.stderr : undefined,
  )
  if (listed === undefined) return log.warn('ldd not available; skipping KSRV dependency symlink check', source)
  const missing = parseMissingLibraries(listed)
  if (missing.length === 0) return log.info('All KSRV dynamic library dependencies are satisfied', source)
  log.info(`KSRV missing libraries: ${missing.join(', ')}`, source)
  const cached = await spawnProcessAsync('ldconfig', ['-p']).catch(() => undefined)
  if (cached === undefined) return log.warn('ldconfig not available; cannot create compatibility symlinks', source)

  const cache = parseLinkerCache(cached)
  for (const name of missing) {
    if (existsSync(join(folder, name))) continue
    const entries = await readdir(folder, { withFileTypes: true })
    const shipped = shippedLibrary(
      name,
      entries.filter((entry) => entry.isFile()).map((entry) => entry.name),
    )
    const { path, isRisky } = systemLibrary(name, cache, existsSync) ?? {}
    const target = shipped ?? path
    if (!target) {
      log.warn(`No system library found for ${name} — KSRV may fail to start`, source)
      continue
    }
    if (!shipped && isRisky)
      log.warn(
        `Creating ABI-risky compat symlink for ${name} → ${target} (different soname version — may produce linker warnings but allows KSRV to start)`,
        source,
      )
    await symlink(target, join(folder, name)).then(
      () => log.info(`Created compat symlink: ${name} → ${target}`, source),
      (error) => log.warn(`Failed to create compat symlink ${name}: ${error}`, source),
    )
  }
}

/** The system may have been updated since, or the package may hold the library now. */
async function removeOldLinks(folder: string, tree: string, note: (message: string) => void): Promise<void> {
  for (const entry of await readdir(folder)) {
    const path = join(folder, entry)
    if (!(await lstat(path)).isSymbolicLink()) continue
    const target = await readlink(path)
    if (!isAbsolute(target) || target.startsWith(tree)) continue
    await rm(path)
    note(`Removed stale compat symlink: ${entry} → ${target}`)
  }
}
