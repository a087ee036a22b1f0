import type { ShellWindow } from '../../../shell/types.ts'

/** For what only the page that asked can use: the signal fires when it is gone. */
export async function duringPage<Result>(
  window: Pick<ShellWindow, 'on'>,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const page = new AbortController()
  const stopListening = window.on('pageDestroyed', () => page.abort())
  try {
    return await work(page.signal)
  } finally {
    stopListening()
  }
}
