import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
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
    await takeHeadStart(profile, { program: '', switches: [], variables: {} })
    expect(await ended).toEqual([0, null])
  },
)
