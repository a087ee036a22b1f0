/**
 * The door to every npm command: `node scripts/run.mjs start`. It runs on whatever Node.js the machine has, installs
 * the packages when they are missing or the lock file has changed, and hands over to the Node.js that they bring.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, statfsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = join(dirname(fileURLToPath(import.meta.url)), '..')
const [command, ...args] = process.argv.slice(2)
const windows = process.platform === 'win32'
const runtimePackage = `node-${windows ? 'win' : process.platform}-${process.arch}`
const runtime = join(root, 'node_modules', runtimePackage, 'bin', windows ? 'node.exe' : 'node')

if (!packagesAreInstalled()) {
  // Every start passes here, and few need it.
  const { oneAtATime } = await import('./oneAtATime.mjs')
  await oneAtATime(installPackages)
}
const child = spawn(runtime, [join(root, 'scripts', `${command}.ts`), ...args], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, NODE_NO_WARNINGS: '1' },
})
// As in passSignals.ts, which this Node.js may be too old to load.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => windows || child.kill(signal))
child.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)))

async function installPackages() {
  if (packagesAreInstalled()) return
  const [major, minor] = process.versions.node.split('.').map(Number)
  // With an older one, npm leaves out parts that the build needs and says nothing.
  if (major < 23 && !(minor >= { 20: 19, 22: 12 }[major])) {
    console.error(`Zembrix needs Node.js 20.19, 22.12 or later, and this is ${process.version}.`)
    process.exit(1)
  }
  console.log('Installing packages…')
  // npm fills a disk to the last byte and calls that a success.
  const { bavail, bsize } = statfsSync(root)
  if (bavail * bsize < 1e9) console.error('Less than 1 GB of disk is free here: that may be too little.')
  const npm = spawn('npm', ['ci', '--no-audit', '--no-fund', '--loglevel=error', '--fetch-retry-maxtimeout=10000'], {
    cwd: root,
    stdio: 'inherit',
    shell: windows,
  })
  // Asked politely, npm goes on for a while after this process has gone, and the next start would run into it.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => windows || npm.kill('SIGKILL'))
  const [code] = await once(npm, 'exit')
  if (code === 0 && existsSync(runtime)) return
  if (code === 0) console.error(`npm installed no ${runtimePackage}, which Zembrix runs on.`)
  if (code > 0) console.error('Packages are missing. Is there a network, and may you write to this folder?')
  process.exit(code || 1)
}

/** npm keeps a copy of the lock file that it installed from; packages for other systems are missing there. */
function packagesAreInstalled() {
  try {
    const wanted = readPackages('package-lock.json')
    const installed = readPackages('node_modules/.package-lock.json')
    return (
      existsSync(runtime) &&
      Object.entries(wanted).every(
        ([path, { version, optional }]) =>
          path === '' || (installed[path] ? installed[path].version === version : optional),
      )
    )
  } catch {
    return false
  }
}

function readPackages(file) {
  return JSON.parse(readFileSync(join(root, file), 'utf8')).packages
}
