/*
 * Runs a real npm on small scripts in a temporary folder, ends it by its process id and reads from
 * its output what becomes of the programs below it. Each line read is also a wait, so the signal
 * goes out only once the scripts are ready for it.
 */
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { expect, test } from 'vitest'
import { temporaryFolder, writeTree } from '../tests/fakes/tree.ts'

/**
 * Quoted and escaped, the path goes straight into the import of a generated script.
 */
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
    // The application prints this after it has set its handler, so SIGTERM can't come too early.
    expect((await lines.next()).value).toBe('runs')
    npm.kill(signal)
    expect((await lines.next()).value).toBe('ended in good order')
    // The output ends only when the last program that holds the pipe has gone, so nothing stays
    // behind.
    expect((await lines.next()).done).toBe(true)
  },
)

test.skipIf(process.platform === 'win32')('npm that is ended during the set-up starts nothing that stays', async () => {
  const folder = writeTree(temporaryFolder(), {
    'package.json': '{ "scripts": { "start": "node run.mjs" } }',
    'run.mjs': `
      import { spawn } from 'node:child_process'
      import { once } from 'node:events'
      import { passSignals } from ${passSignals}
      console.log('sets up')
      // Node.js closes it once npm is gone.
      await once(process.stdin.resume(), 'end')
      const child = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'])
      passSignals(child)
      child.on('exit', (_, signal) => console.log('ended by ' + signal))`,
  })
  // The input is a pipe here, since its end tells the script that npm is gone.
  const npm = spawn('npm', ['start', '--silent'], { cwd: folder, stdio: ['pipe', 'pipe', 'inherit'] })
  const lines = createInterface({ input: npm.stdout })[Symbol.asyncIterator]()
  expect((await lines.next()).value).toBe('sets up')
  npm.kill('SIGKILL')
  // The starters were noted at import, before npm ended, so the first look a second later finds
  // them changed. The child has no handler and dies of the signal itself.
  expect((await lines.next()).value).toBe('ended by SIGTERM')
})
