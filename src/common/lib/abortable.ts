/**
 * Waits as long as `promise` takes, but no longer than until `signal` fires; then it fails with `message`, or without one
 * for the signal's reason. The work itself may go on, and what becomes of it then is nobody's business.
 */
export function abortable<Value>(
  promise: Promise<Value>,
  signal: AbortSignal | undefined,
  message?: string,
): Promise<Value> {
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(message === undefined ? signal?.reason : new Error(message))
    promise.then(resolve, reject).finally(() => signal?.removeEventListener('abort', giveUp))
    if (signal?.aborted) giveUp()
    else signal?.addEventListener('abort', giveUp)
  })
}
