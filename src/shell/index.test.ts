import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startShell, type ShellOptions } from './index.ts'

test.runIf(process.platform !== 'win32')('a browser that hangs is ended, not waited for', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zembrix-shell-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const browser = join(folder, 'browser')
  writeFileSync(browser, '#!/bin/sh\nexec tail -f /dev/null', { mode: 0o755 })
  const options = {
    browser,
    documentFolder: folder,
    profileFolder: join(folder, 'profile'),
    schemes: {},
    requests: {},
    log() {},
  }
  const shell = await startShell(options as unknown as ShellOptions)

  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const closing = shell.close()
  await vi.advanceTimersByTimeAsync(3000)
  await expect(closing).resolves.toBeUndefined()
})
