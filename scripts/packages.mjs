/** The packages that everything here runs on. Plain JavaScript, for the Node.js that the machine has. */
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = join(dirname(fileURLToPath(import.meta.url)), '..')
export const isWindows = process.platform === 'win32'
/** Windows runs those for x64 on ARM as well, and most of what the application fetches is there for no other. */
export const processor = isWindows ? 'x64' : process.arch
export const runtimePackage = `node-${isWindows ? 'win' : process.platform}-${processor}`
export const runtime = join(root, 'node_modules', runtimePackage, 'bin', isWindows ? 'node.exe' : 'node')

/** What ran from a package on Windows when npm put another in its place. */
export const retired = join(root, '.cache', 'retired')

export function removeRetired() {
  try {
    rmSync(retired, { recursive: true, force: true })
  } catch {
    // It still runs, and goes with a later start.
  }
}

/**
 * npm keeps a copy of the lock file that it installed from. Packages for other systems are missing there, and so is one for
 * this system that it could not fetch: it calls that a success.
 */
export function packagesAreInstalled() {
  try {
    const wanted = readPackages('package-lock.json')
    const installed = readPackages('node_modules/.package-lock.json')
    return (
      existsSync(runtime) &&
      Object.entries(wanted).every(
        ([path, { version, optional, ...made }]) =>
          path === '' || (installed[path] ? installed[path].version === version : optional && !isForThisSystem(made)),
      )
    )
  } catch {
    return false
  }
}

/** What names no system is there for those that do, or is made on the spot where that can be done. */
function isForThisSystem({ os, cpu, libc }) {
  const isNamed = os !== undefined || cpu !== undefined
  return isNamed && fits(os, process.platform) && fits(cpu, processor) && (libc === undefined || fits(libc, findLibc()))
}

function fits(names, name) {
  return names === undefined || names.includes(name)
}

/** @type {string | undefined} */
let systemsLibc
function findLibc() {
  process.report.excludeNetwork = true
  return (systemsLibc ??= process.report.getReport().header.glibcVersionRuntime ? 'glibc' : 'musl')
}

export function readPackages(file) {
  return JSON.parse(readFileSync(join(root, file), 'utf8')).packages
}
