import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { expect, test } from 'vitest'
import { temporaryFolder, writeTree } from '../tests/fakes/tree.ts'

const passSignals = JSON.stringify(join(import.meta.dirname, 'passSignals.mjs'))

test.skipIf(process.platform === 'win32').each(['SIGTERM', 'SIGKILL'] as const)(
  'npm that gets %s by its process id takes along what it started',
  async (signal) => {
    const folder = writeTree(temporaryFolder(), {
      'package.json': '{ "scripts": { "start": "node run.mjs" } }',
      'run.mjs': `
        import { spawn } from 'node:child_process'
        import { passSignals } from ${passSignals}
        const child = spawn(process.execPath, ['app.mjs'], { stdio: 'inherit' })
        passSignals(child)
        child.on('exit', () => process.exit())`,
      'app.mjs': `
        process.on('SIGTERM', () => { console.log('ended in good order'); process.exit() })
        setInterval(() => {}, 1000)
        console.log('runs')`,
    })
    const npm = spawn('npm', ['start', '--silent'], { cwd: folder, stdio: ['ignore', 'pipe', 'inherit'] })
    const lines = createInterface({ input: npm.stdout })[Symbol.asyncIterator]()
    expect((await lines.next()).value).toBe('runs')
    npm.kill(signal)
    expect((await lines.next()).value).toBe('ended in good order')
    expect((await lines.next()).done).toBe(true)
  },
)
