import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, constants, mkdirSync, openSync } from 'node:fs'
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
    const ended = once(left, 'exit')
    // Fails until it is there.
    await vi.waitFor(() => closeSync(openSync(join(cwd, 'to'), constants.O_WRONLY | constants.O_NONBLOCK)))
    await takeHeadStart(profile, { program: '', switches: [], variables: {} })
    expect(await ended).toEqual([0, null])
  },
)
