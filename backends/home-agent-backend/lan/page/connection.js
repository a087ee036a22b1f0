/** What the page says and hears. It comes back by itself, and goes on behind what it has already heard. */

const PAUSES = [500, 1500, 3000, 5000]
/** Short gaps are nothing to tell. */
const LOST_AFTER = 2500

export function connect({ onEvent, onLost, onSignedOut }) {
  let last = ''
  let attempts = 0
  let source
  let retry
  let lost

  function open() {
    clearTimeout(retry)
    source?.close()
    source = new EventSource(`/events?after=${last}`)
    source.onopen = () => {
      attempts = 0
      clearTimeout(lost)
      lost = undefined
      onLost(false)
    }
    source.onmessage = ({ data, lastEventId }) => {
      if (lastEventId) last = lastEventId
      onEvent(JSON.parse(data))
    }
    source.onerror = () => {
      source.close()
      lost ??= setTimeout(() => onLost(true), LOST_AFTER)
      retry = setTimeout(again, PAUSES[Math.min(attempts++, PAUSES.length - 1)])
    }
  }

  async function again() {
    clearTimeout(retry)
    if ((await isSignedIn()) !== false) return open()
    clearTimeout(lost)
    lost = undefined
    onSignedOut()
  }

  // A phone that slept has a connection that looks alive.
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden && source) void again()
  })
  return { open, again }
}

/** Nothing when the computer can't be reached. */
export async function isSignedIn() {
  try {
    return (await fetch('/session')).status !== 401
  } catch {
    return undefined
  }
}

export function post(path, content) {
  const signal = AbortSignal.timeout(path === '/sign-in' ? 15_000 : 120_000)
  return fetch(path, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(content), signal })
}
