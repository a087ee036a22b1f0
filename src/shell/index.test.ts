/*
 * Runs the shell against a shell script in place of a browser, one that never answers over the
 * pipe. This shows how closing and opening a window end when nothing but the process itself can be
 * acted on.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { BrowserForbiddenError, startShell, type ShellOptions } from './index.ts'

describe.runIf(process.platform !== 'win32')('a browser that hears nobody', () => {
  function start(script: string) {
    const folder = mkdtempSync(join(tmpdir(), 'zembrix-shell-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    const browser = join(folder, 'browser')
    // The tail never ends by itself. Through exec it takes the place of the script's process, so
    // ending that process leaves no child behind.
    writeFileSync(browser, `#!/bin/sh\n${script}\nexec tail -f /dev/null`, { mode: 0o755 })
    const options = {
      browser,
      documentFolder: folder,
      profileFolder: join(folder, 'profile'),
      schemes: {},
      requests: {},
      log() {},
    }
    return startShell(options as unknown as ShellOptions)
  }

  test('is ended when it hangs, not waited for', async () => {
    const shell = await start('')
    // Only setTimeout is faked: the events of the real process must still arrive while the clock
    // is moved.
    vi.useFakeTimers({ toFake: ['setTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    const closing = shell.close()
    await vi.advanceTimersByTimeAsync(3000)
    await expect(closing).resolves.toBeUndefined()
  })

  test('since a policy forbids it is ended at once, and the start fails for that reason', async () => {
    // Without an argument %1000s prints 1000 blanks, so the sentence is followed by more output.
    const shell = await start('printf "DevTools remote debugging is disallowed by the system admin.%1000s" >&2')
    const opening = shell.createWindow({ title: '', width: 1, height: 1, frame: false, bridge: false })
    await expect(opening).rejects.toThrow(BrowserForbiddenError)
  })
})
