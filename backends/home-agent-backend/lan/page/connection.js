/** What the page says and hears. It comes back by itself, and goes on behind what it has already heard. */

const PAUSES = [500, 1500, 3000, 5000]
/** Short gaps are nothing to tell. */
const LOST_AFTER = 2500
/** The computer gives a sign of life every 15 seconds: a connection without one is dead, whatever the phone thinks. */
const SILENCE = 40_000
/** A network that swallows everything refuses nothing either. */
const CONNECTING = 12_000
/** The computer refuses more. */
const LARGEST_MESSAGE = 30_000_000

export function connect({ onEvent, onLost, onSignedOut }) {
  let last = ''
  let attempts = 0
  let source
  let retry
  let lost
  let silence

  function expectWithin(time) {
    clearTimeout(silence)
    silence = setTimeout(open, time)
  }

  const loseSoon = () => (lost ??= setTimeout(() => onLost(true), LOST_AFTER))

  function open() {
    clearTimeout(retry)
    source?.close()
    expectWithin(CONNECTING)
    loseSoon()
    source = new EventSource(`/events?after=${last}`)
    source.onopen = () => {
      attempts = 0
      clearTimeout(lost)
      lost = undefined
      expectWithin(SILENCE)
      onLost(false)
    }
    source.onmessage = ({ data, lastEventId }) => {
      expectWithin(SILENCE)
      if (lastEventId) last = lastEventId
      onEvent(JSON.parse(data))
    }
    source.onerror = () => {
      clearTimeout(silence)
      source.close()
      loseSoon()
      retry = setTimeout(again, PAUSES[Math.min(attempts++, PAUSES.length - 1)])
    }
  }

  async function again() {
    clearTimeout(retry)
    if ((await isSignedIn()) !== false) return open()
    clearTimeout(lost)
    lost = undefined
    source?.close()
    clearTimeout(silence)
    onSignedOut()
  }

  // A phone that slept has a connection that looks alive.
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden && source) void again()
  })
  return { open, again }
}

/** The browser's own way is missing on phones of a few years ago. */
function within(time) {
  const end = new AbortController()
  setTimeout(() => end.abort(), time)
  return end.signal
}

/** Nothing when the computer can't be reached. */
export async function isSignedIn() {
  try {
    return (await fetch('/session', { signal: within(8000) })).status !== 401
  } catch {
    return undefined
  }
}

export function post(path, content, signal = within(15_000)) {
  const body = JSON.stringify(content)
  if (body.length > LARGEST_MESSAGE) return Promise.resolve(new Response(null, { status: 413 }))
  return fetch(path, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body, signal })
}
