/** Runs `npm ci`, and makes way for it where it would stop halfway. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, copyFileSync, existsSync, mkdirSync, openSync, readdirSync, renameSync, statfsSync } from 'node:fs'
import { join } from 'node:path'
import {
  isWindows,
  packagesAreInstalled,
  processor,
  readPackages,
  retired,
  root,
  runtime,
  runtimePackage,
} from './packages.mjs'

export async function installPackages() {
  if (packagesAreInstalled()) return
  const [major, minor] = process.versions.node.split('.').map(Number)
  // With an older one, npm leaves out parts that the build needs and says nothing.
  if (major < 23 && !(minor >= { 20: 19, 22: 12 }[major])) {
    fail(`Zembrix needs Node.js 20.19, 22.12 or later, and this is ${process.version}.`)
  }
  if (isWindows) makeWay()
  console.log('Installing packages…')
  // npm fills a disk to the last byte and calls that a success.
  const { bavail, bsize } = statfsSync(root)
  if (bavail * bsize < 1e9) console.error('Less than 1 GB of disk is free here: that may be too little.')
  const options = [
    '--no-audit',
    '--no-fund',
    '--loglevel=error',
    '--fetch-retry-maxtimeout=10000',
    '--include=dev',
    '--include=optional',
    `--cpu=${processor}`,
  ]
  const place = { cwd: root, stdio: 'inherit' }
  // On Windows npm is a script, which only a shell can start.
  const npm = isWindows
    ? spawn(['npm', 'ci', ...options].join(' '), { ...place, shell: true })
    : spawn('npm', ['ci', ...options], place)
  // Asked politely, npm goes on for a while after this process has gone, and the next start would run into it.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => isWindows || npm.kill('SIGKILL'))
  const [code] = await once(npm, 'exit')
  if (code === 0 && packagesAreInstalled()) return
  if (code === 0 && !existsSync(runtime)) console.error(`npm installed no ${runtimePackage}, which Zembrix runs on.`)
  else if (code !== null) console.error('Packages are missing. Is there a network, and may you write to this folder?')
  process.exit(code || 1)
}

/** Windows deletes no file that a program runs from, and npm begins by deleting all packages. */
function makeWay() {
  demandClosed(findFoldersForWindows())
  if (!existsSync(runtime)) return
  // `npm start` prefers this Node.js to the machine's: it may be what runs here. It can be renamed, and its copy deleted.
  mkdirSync(retired, { recursive: true })
  const running = join(retired, `node-${process.pid}.exe`)
  renameSync(runtime, running)
  copyFileSync(running, runtime)
}

/** The libraries lie in the packages made for Windows. Looking through all the others takes long. */
function findFoldersForWindows() {
  return Object.entries(readPackages('package-lock.json'))
    .filter(([, { os }]) => os?.includes('win32'))
    .map(([path]) => join(root, path))
}

/** Ends this program when another one has loaded a library from there, which Windows then lets nobody replace. */
export function demandClosed(folders) {
  const libraries = folders
    .filter((folder) => existsSync(folder))
    .flatMap((folder) => readdirSync(folder, { recursive: true }).map((path) => join(folder, path)))
    .filter((path) => /\.(node|dll|pyd)$/.test(path))
  if (libraries.some(isLoaded)) {
    fail('Zembrix is open, and there is an update for it. Please close it, then start again.')
  }
}

function isLoaded(library) {
  try {
    closeSync(openSync(library, 'r+'))
    return false
  } catch (error) {
    return error.code === 'EBUSY'
  }
}

function fail(reason) {
  console.error(reason)
  process.exit(1)
}
