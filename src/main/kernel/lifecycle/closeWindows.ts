import { setTimeout as delay } from 'node:timers/promises'
import type { Shell, ShellWindow } from '../../../shell/types.ts'
import { appLoggerInstance } from '../../observability/appLogger.ts'

/**
 * A long list of documents takes seconds to cross, and so does anything on a computer that is busy with a model. Only a
 * page that hangs takes longer.
 */
const SAVING_MS = 5000
const ASK_AGAIN_MS = 200

/** Ends all windows. Each page is asked to close first: that is when it saves what the user has changed just now. */
export async function closeWindows(shell: Pick<Shell, 'windows' | 'close'>): Promise<void> {
  const windows = shell.windows()
  if (windows.length > 0) {
    const titles = windows.map(({ title }) => title || 'untitled').join(', ')
    appLoggerInstance.info(`Destroying ${windows.length} window(s) still open: ${titles}`, 'host-backend')
    await Promise.race([Promise.all(windows.map(askToClose)), delay(SAVING_MS, undefined, { ref: false })])
  }
  await shell.close()
}

function askToClose(window: ShellWindow): Promise<void> {
  window.setCloseHandler(() => true)
  return new Promise((resolve) => {
    // A page that still takes in that its last close was refused, as the user's own has been, misses the next one.
    const asking = setInterval(() => window.close(), ASK_AGAIN_MS).unref()
    window.on('closed', () => {
      clearInterval(asking)
      resolve()
    })
    window.close()
  })
}
