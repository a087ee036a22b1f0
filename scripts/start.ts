/** Opens the application as its users get it, after building what has changed. */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { applicationCommand } from './applicationCommand.ts'
import { buildIfChanged } from './buildIfChanged.ts'
import { noteRun } from './oldBuild.ts'
import { passSignals } from './passSignals.mjs'
import { installRequirements } from './requirements.ts'

const root = join(import.meta.dirname, '..')
const dist = join(root, 'dist')
await installRequirements()
await buildIfChanged()

const [program, ...args] = applicationCommand(dist)
const app = spawn(program, [...args, ...process.argv.slice(2)], {
  stdio: 'inherit',
  env: {
    ...process.env,
    ZMBX_PACKAGED: '1',
    ZMBX_RESOURCES_PATH: join(root, 'release', 'resources'),
    // A company's network may sign for every server with a certificate that only the system knows.
    NODE_USE_SYSTEM_CA: '1',
  },
})
passSignals(app)
noteRun(dist, app)
app.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)))
