/*
 * A shell script plays the browser: its first start exits with 0 and says nothing, its second
 * answers through the pipe. The test needs runBrowser to start it again and repeat what the first
 * one was told.
 */
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder, writeTree } from '../../../tests/fakes/tree.ts'
import { runBrowser } from './launchBrowser.ts'

test.skipIf(process.platform === 'win32')(
  'a browser that only puts its update in place is started once more',
  async () => {
    const folder = writeTree(temporaryFolder(), {
      browser: `#!/bin/sh
      cd "$(dirname "$0")"
      if mkdir updated 2>/dev/null; then exit 0; fi
      head -c 20 <&3 >heard
      printf '{"id":1,"result":{"product":"new"}}\\0' >&4
      exec cat <&3 >/dev/null`,
    })
    const program = join(folder, 'browser')
    chmodSync(program, 0o755)
    vi.useFakeTimers({ toFake: ['setTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    const { devTools, exited, kill } = runBrowser({ program, switches: [], variables: {} })
    onTestFinished(kill)
    const answered = vi.fn()
    void devTools.browser.send('Browser.getVersion').then(answered)
    await vi.waitFor(() => {
      // Repeated with each try, because the wait of 2000 ms begins only once the first process has
      // exited.
      vi.advanceTimersByTime(2000)
      expect(answered).toHaveBeenCalledWith({ product: 'new' })
    })
    kill()
    // A process ended by SIGKILL has no exit code, which is reported as 128.
    expect((await exited).code).toBe(128)
  },
)
