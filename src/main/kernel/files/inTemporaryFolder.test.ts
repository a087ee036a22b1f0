import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { expect, onTestFinished, test } from 'vitest'
import { inTemporaryFolder } from './inTemporaryFolder.ts'

test.runIf(process.platform === 'linux')('a temporary folder that stays costs nobody the work', async () => {
  // Deeper than any path may be long: it can't be removed to its end.
  const program = "import os\nfor _ in range(20): os.mkdir('x' * 250); os.chdir('x' * 250)"
  const folder = await inTemporaryFolder('test', async (cwd) => {
    execFileSync('python3', ['-c', program], { cwd })
    return cwd
  })
  onTestFinished(() => void execFileSync('rm', ['-rf', folder]))
  expect(existsSync(folder)).toBe(true)
})
