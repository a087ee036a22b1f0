/** A window that is never idle, since it opened on an answer that is being written, goes on all the same. */
const PATIENCE_MS = 500

/** Settles when the window has been drawn and has nothing else to do. */
export async function whenIdle(): Promise<void> {
  await new Promise((resolve) => requestIdleCallback(resolve, { timeout: PATIENCE_MS }))
}
