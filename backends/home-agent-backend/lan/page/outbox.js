/**
 * What is said here, until the computer has it. It goes out again under the same key after a lost connection, so that what did
 * arrive isn't said twice, and outlives the page: phones end pages that nobody looks at.
 */
import { post } from './connection.js'
import { t } from './language.js'
import { element, icon } from './words.js'

const KEPT = 'unsent'
/** A picture needs a while on a slow network. */
const PATIENCE = 120_000
const PAUSE = 3000
const LONGEST_PAUSE = 60_000
/** What is slow on its way keeps the next one waiting for so long. */
const LONGEST_LEAD = 20_000
/** For what the phone itself doesn't hand out, such as a file in a cloud. */
const UNREADABLE = 422

/** Several people may use the page, and each is answered for themselves. */
const phone = (localStorage.phone ??= newKey())

/** `onUnheard` asks whether the computer is there: `sendAgain` follows as soon as it is. */
export function createOutbox({ onSignedOut, onDecided, onUnheard }) {
  /** By key; those that have arrived stay, to be recognised when they come back from the computer. */
  const said = new Map()
  /** A question may be about the picture before it. Settles with whether that was heard: else both wait. */
  let line = Promise.resolve(true)

  /** `content` may still be read. Whatever `article` shows then tells how far it is. */
  function send(article, content, { key = newKey(), isKept = true } = {}) {
    said.set(key, { article, content, isKept })
    void deliver(key)
    return key
  }

  async function deliver(key) {
    const one = said.get(key)
    one.attempt?.abort()
    const attempt = (one.attempt = new AbortController())
    const isOver = () => one.isSent || one.attempt !== attempt
    one.article.classList.add('sending')
    one.article.querySelector('.alarm')?.remove()
    // At once, to be kept: the page may end before its turn comes.
    const content = read(one).catch(() => undefined)
    const asked = line.then((mayGo) => mayGo && (isOver() || ask(key, content, attempt)))
    const wasHeard = asked.then((answer) => Boolean(answer) || attempt.signal.aborted)
    line = Promise.race([wasHeard, new Promise((resolve) => setTimeout(resolve, LONGEST_LEAD, true))])
    const answer = await asked
    if (isOver()) return
    if (answer?.ok) return settle(key)
    if (answer?.status === 401) onSignedOut()
    if (!answer) {
      one.pause = Math.min(2 * (one.pause ?? PAUSE / 2), LONGEST_PAUSE)
      setTimeout(() => one.attempt === attempt && onUnheard(), one.pause)
    }
    one.article.classList.remove('sending')
    const refusal = { 413: t('Too large to send'), [UNREADABLE]: t('That file could not be read') }[answer?.status]
    one.isRefused = refusal !== undefined
    if (refusal) onDecided(one.article)
    const again = element('button', { className: 'link', type: 'button', onclick: sendAgain }, t('Send again'))
    const told = refusal ? [refusal] : [t('Not sent'), again]
    one.article.append(element('p', { className: 'alarm' }, icon('circle-x'), ...told))
  }

  /** Nothing when the computer doesn't answer. */
  async function ask(key, content, attempt) {
    const message = await content
    if (!message) return new Response(null, { status: UNREADABLE })
    setTimeout(() => attempt.abort(), PATIENCE)
    return post('/messages', { ...message, key, phone }, attempt.signal).catch(() => undefined)
  }

  async function read(one) {
    const content = (one.ready = await one.content)
    keep()
    return content
  }

  function settle(key) {
    const one = said.get(key)
    if (one.isSent) return
    one.isSent = true
    one.content = one.ready = undefined
    one.article.classList.remove('sending')
    one.article.querySelector('.alarm')?.remove()
    keep()
    onDecided(one.article)
  }

  const waiting = () => [...said].filter(([, { isSent, isRefused }]) => !isSent && !isRefused)

  /** What waits for an answer may have been sent into a connection that was dead. */
  function sendAgain() {
    line = Promise.resolve(true)
    for (const [key] of waiting()) void deliver(key)
  }

  function keep() {
    const kept = waiting().flatMap(([key, { ready, isKept }]) => (ready && isKept ? [[key, ready]] : []))
    try {
      sessionStorage.setItem(KEPT, JSON.stringify(kept))
    } catch {
      // More than the browser keeps: then it lives as long as the page.
    }
  }

  return {
    send,
    /** False for what another phone has said. */
    hasArrived(key) {
      if (!said.has(key)) return false
      settle(key)
      return true
    },
    sendAgain,
    /** Somebody has changed their mind. */
    forget(key) {
      const one = said.get(key)
      if (!one || one.isSent) return
      one.attempt.abort()
      one.attempt = undefined
      said.delete(key)
    },
    /** Of an earlier life of this page, as pairs of key and content. */
    left: () => JSON.parse(sessionStorage.getItem(KEPT) ?? '[]'),
  }
}

/** `randomUUID` exists only where the connection is encrypted. */
function newKey() {
  return [...crypto.getRandomValues(new Uint8Array(12))].map((byte) => byte.toString(16).padStart(2, '0')).join('')
}
