/*
 * Tries the head start on Linux with real named pipes and real shells. One test leaves a shell
 * stuck at its pipes and lets takeHeadStart release it; the other runs headStart.sh itself and
 * reads its report from a pipe.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, constants, mkdirSync, openSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../tests/fakes/tree.ts'
import { takeHeadStart } from './headStart.ts'

test.runIf(process.platform === 'linux')(
  'what a start that was killed early has left waiting ends with the next one',
  async () => {
    const profile = temporaryFolder()
    const cwd = join(profile, 'headStart')
    mkdirSync(cwd)
    execFileSync('mkfifo', ['to', 'from', 'errors'], { cwd })
    // As the script opens them, with nobody at their other ends.
    const left = spawn('sh', ['-c', 'true 3<to 4>from 2>errors'], { cwd })
    onTestFinished(() => void left.kill('SIGKILL'))
    // Listens before anything lets the shell go on, as an exit that came earlier would be missed.
    const ended = once(left, 'exit')
    // Fails until it is there.
    await vi.waitFor(() => closeSync(openSync(join(cwd, 'to'), constants.O_WRONLY | constants.O_NONBLOCK)))
    await takeHeadStart(profile, { program: '', switches: [], variables: {} })
    // Code 0 without a signal: the shell got past its pipes and ended by itself, rather than by
    // the SIGKILL above.
    expect(await ended).toEqual([0, null])
  },
)

test.runIf(process.platform === 'linux')('a browser starts also on a full disk', () => {
  const configuration = temporaryFolder()
  const folder = join(configuration, 'zembrix', 'browser', 'headStart')
  mkdirSync(folder, { recursive: true })
  // The empty first line means a command without variables.
  writeFileSync(join(folder, 'command'), '\ntrue\n')
  // Each write to /dev/full fails for want of space, so the process can't be noted.
  symlinkSync('/dev/full', join(folder, 'process'))
  const script = join(import.meta.dirname, 'headStart.sh')
  const env = { ...process.env, XDG_CONFIG_HOME: configuration }
  // In place of the application, which reads there how its browser ends.
  expect(execFileSync('sh', [script, 'sh', '-c', 'cat <&7'], { env, encoding: 'utf8' })).toMatch(/^ended with 0$/m)
})
