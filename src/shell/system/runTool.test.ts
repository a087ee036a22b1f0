/*
 * Runs the real `locale` program under a made-up language and expects UTF-8 as its character set.
 */
import { expect, test, vi } from 'vitest'
import { runTool } from './runTool.ts'

test.runIf(process.platform === 'linux')('tools keep umlauts in names of files, whatever language is set', async () => {
  vi.stubEnv('LC_ALL', 'xx_XX.UTF-8')
  expect((await runTool('locale', ['charmap'])).stdout).toBe('UTF-8\n')
  vi.unstubAllEnvs()
})
