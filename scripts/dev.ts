/** The application with its window reloading as you type: the window comes from a development server. */
import { spawn } from 'node:child_process'
import { join, relative } from 'node:path'
import { createServer } from 'vite'
import { buildIfChanged } from './buildIfChanged.ts'
import { passSignals } from './passSignals.mjs'
import { installRequirements } from './requirements.ts'

const root = join(import.meta.dirname, '..')
await installRequirements()
// Must be done before the application starts below.
await buildIfChanged()

const server = await createServer({ configFile: join(root, 'vite.config.ts'), server: { host: '127.0.0.1' } })
await server.listen()
/**
 * Vite knows its addresses only once it listens, so this can't be read earlier.
 */
const address = server.resolvedUrls?.local[0]
if (!address) throw new Error('The development server has no address')

/**
 * Node.js takes its own options before the script and leaves what follows to the program. With
 * "--inspect=9230 --other", the first goes to Node.js and the second to main.ts.
 */
const isForNode = (word: string) => word.startsWith('--inspect')
const forNode = process.argv.slice(2).filter(isForNode)
const forZembrix = process.argv.slice(2).filter((word) => !isForNode(word))
const app = spawn(process.execPath, [...forNode, join(root, 'src', 'main', 'main.ts'), ...forZembrix], {
  stdio: 'inherit',
  env: { ...process.env, ZMBX_DEV_SERVER: address },
})
passSignals(app)

server.watcher.add(['main', 'shell', 'common'].map((folder) => join(root, 'src', folder)))
server.watcher.on('change', (path) => {
  const file = relative(root, path)
  // The dot after src stands for either slash, so the pattern also fits Windows paths.
  if (/^src.(main|shell|common)/.test(file)) console.log(`${file} has changed: the main process needs a new start.`)
})

// The server would keep this process alive after the application has gone. An end by signal has no
// code and counts as 0.
app.on('exit', async (code) => {
  await server.close()
  process.exit(code ?? 0)
})
