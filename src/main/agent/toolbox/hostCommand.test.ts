/*
 * Starts real processes through `runHostCommand` and checks what is left of them once a command is
 * stopped, runs out of time, loses its application or ends by itself. Whether a process is gone is
 * read from a pipe or socket it holds open: the system closes that only with its last holder, so
 * no process ids are needed. The tests therefore first wait for a sign that the command runs, then
 * end it, then wait for the close.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { createReadStream, existsSync, writeFileSync } from 'node:fs'
import { createServer, type AddressInfo, type Socket } from 'node:net'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import { runHostCommand } from './hostCommand.ts'

async function run(command: string) {
  let output = ''
  const onData = (data: Buffer) => void (output += data)
  const options = { cwd: temporaryFolder(), env: process.env, timeout: 1000, onData }
  const ended = await runHostCommand('bash', ['-c', command], options)
  return { ...ended, output }
}

test.skipIf(process.platform === 'win32')('a command ends with an application that is killed', async () => {
  const cwd = temporaryFolder()
  execFileSync('mkfifo', [join(cwd, 'pipe')])
  // The shell opens descriptor 3 and `sleep` inherits it, so the reader sees the end only when
  // both are gone. Killing the shell alone would leave the pipe open.
  const command = 'exec 3> pipe; echo begun >&3; sleep 1000; echo on >&3'
  // A process of its own, since SIGKILL leaves it no chance to clean up and would otherwise hit
  // the test runner.
  const application = spawn(process.execPath, [
    '--input-type=module',
    '-e',
    `const { runHostCommand } = await import(${JSON.stringify(import.meta.resolve('./hostCommand.ts'))})
    const options = { cwd: ${JSON.stringify(cwd)}, env: process.env, timeout: 1000, onData() {} }
    await runHostCommand('bash', ['-c', ${JSON.stringify(command)}], options)`,
  ])
  // It ends when nobody is left who could write.
  const written = createReadStream(join(cwd, 'pipe'), 'utf8')
  expect(await once(written, 'data')).toEqual(['begun\n'])
  application.kill('SIGKILL')
  await once(written.resume(), 'end')
})

/** Starts a program by way of another, which ends at once. The last one calls its caller, and runs on. */
const CHAIN = `
  const { spawn } = require('node:child_process')
  const [, file, port, place] = process.argv
  // Node.js would take it along on Windows. A shell doesn't.
  const options = { stdio: 'ignore', detached: process.platform === 'win32' && place === 'middle' }
  const next = { first: 'middle', middle: 'last' }[place]
  if (next) spawn(process.execPath, [file, port, next], options).unref()
  else require('node:net').connect(port, '127.0.0.1')
  if (place !== 'middle') setInterval(() => {}, 1000)`

test.each<[way: string, start: (args: string[]) => () => void]>([
  [
    'with “Stop”',
    (args) => {
      const stop = new AbortController()
      const options = { cwd: temporaryFolder(), env: process.env, timeout: 1000, onData() {}, signal: stop.signal }
      runHostCommand(process.execPath, args, options).catch(() => {})
      return () => stop.abort()
    },
  ],
  [
    'at its time limit',
    (args) => {
      // Has to come before the command starts, so that its timer is a fake one. Only `setTimeout`
      // is replaced: sockets and processes go on in real time.
      vi.useFakeTimers({ toFake: ['setTimeout'] })
      const options = { cwd: temporaryFolder(), env: process.env, timeout: 1000, onData() {} }
      void runHostCommand(process.execPath, args, options)
      // In milliseconds: the limit of 1000 seconds is reached at once.
      return () => vi.advanceTimersByTime(1_000_000)
    },
  ],
  [
    'with an application that is killed',
    (args) => {
      const application = spawn(process.execPath, [
        '--input-type=module',
        '-e',
        `const { runHostCommand } = await import(${JSON.stringify(import.meta.resolve('./hostCommand.ts'))})
        const options = { cwd: process.cwd(), env: process.env, timeout: 1000, onData() {} }
        await runHostCommand(process.execPath, ${JSON.stringify(args)}, options)`,
      ])
      return () => application.kill('SIGKILL')
    },
  ],
])('a command ends %s, and so does what it has started by way of others', async (_way, start) => {
  const file = join(temporaryFolder(), 'chain.cjs')
  writeFileSync(file, CHAIN)
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  // `first` stays, `middle` starts `last` and ends. So `last` runs without its parent when it
  // connects, and can't be found by going from parent to child.
  const end = start([file, String((server.address() as AddressInfo).port), 'first'])
  const [last] = (await once(server, 'connection')) as [Socket]
  end()
  // A killed process may reset its connection, which must not fail the test. Without `resume` the
  // end of the stream would go unnoticed.
  await new Promise((closed) =>
    last
      .on('error', () => {})
      .on('close', closed)
      .resume(),
  )
  vi.useRealTimers()
  server.close()
})

test.skipIf(process.platform === 'win32')('a command that is killed has not gone well', async () => {
  // `kill -9 0` hits the shell's whole process group; 137 is 128 + 9.
  expect(await run('kill -9 0')).toEqual({ exitCode: 137, timedOut: false, output: '' })
})

test('what a command leaves in the background neither holds it up nor costs its last words', async () => {
  const { output, ...ended } = await run('sleep 3 & seq 1 5000; exit 7')
  expect(ended).toEqual({ exitCode: 7, timedOut: false })
  expect(output).toMatch(/\n5000\n$/)
})

test.skipIf(process.platform === 'win32')(
  'what stays in the background, such as a server, can go on writing',
  async () => {
    const folder = temporaryFolder()
    // `touch` runs only if `echo` could still write, after `run` has returned.
    await run(`cd ${folder}; (until [ -e go ]; do sleep 0.01; done; echo asked && touch answered) &`)
    writeFileSync(join(folder, 'go'), '')
    await expect.poll(() => existsSync(join(folder, 'answered'))).toBe(true)
  },
)
