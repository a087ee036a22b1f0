import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { createReadStream } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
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
  const command = 'exec 3> pipe; echo begun >&3; sleep 1000; echo on >&3'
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

test.skipIf(process.platform === 'win32')('a command that is killed has not gone well', async () => {
  expect(await run('kill -9 0')).toEqual({ exitCode: 137, timedOut: false, output: '' })
})

test('what a command leaves in the background neither holds it up nor costs its last words', async () => {
  const { output, ...ended } = await run('sleep 3 & seq 1 5000; exit 7')
  expect(ended).toEqual({ exitCode: 7, timedOut: false })
  expect(output).toMatch(/\n5000\n$/)
})
