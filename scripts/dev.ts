/** The application with its window reloading as you type: the window comes from a development server. */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { createServer } from 'vite'
import { buildIfChanged } from './buildIfChanged.ts'
import { passSignals } from './passSignals.mjs'
import { installRequirements } from './requirements.ts'

const root = join(import.meta.dirname, '..')
await installRequirements()
await buildIfChanged()

const server = await createServer({ configFile: join(root, 'vite.config.ts'), server: { host: '127.0.0.1' } })
await server.listen()
const address = server.resolvedUrls?.local[0]
if (!address) throw new Error('The development server has no address')

const app = spawn(process.execPath, [join(root, 'src', 'main', 'main.ts'), ...process.argv.slice(2)], {
  stdio: 'inherit',
  env: { ...process.env, ZMBX_DEV_SERVER: address },
})
passSignals(app)
app.on('exit', async (code) => {
  await server.close()
  process.exit(code ?? 0)
})
