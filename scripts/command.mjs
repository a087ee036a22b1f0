/**
 * Runs an npm command. It runs on whatever Node.js the machine has, installs the packages when they are missing or the lock
 * file has changed, and hands over to the Node.js that they bring.
 */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { isWindows, packagesAreInstalled, removeRetired, root, runtime } from './packages.mjs'
import { passSignals } from './passSignals.mjs'

const [command, ...args] = process.argv.slice(2)

// Many developers have it set for good. It would choose other packages and another build.
delete process.env.NODE_ENV

if (isWindows) removeRetired()
if (!packagesAreInstalled()) {
  // Every start passes here, and few need these.
  const { oneAtATime } = await import('./oneAtATime.mjs')
  const { installPackages } = await import('./installPackages.mjs')
  await oneAtATime(installPackages)
}
const child = spawn(runtime, [join(root, 'scripts', `${command}.ts`), ...args], {
  cwd: root,
  stdio: 'inherit',
  env: { ...process.env, NODE_NO_WARNINGS: '1' },
})
passSignals(child)
child.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)))
