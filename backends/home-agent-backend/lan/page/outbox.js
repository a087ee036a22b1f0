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
/** For what the phone itself doesn't hand out, such as a file in a cloud. */
const UNREADABLE = 422

/** Several people may use the page, and each is answered for themselves. */
const phone = (localStorage.phone ??= newKey())

/** `onUnheard` asks whether the computer is there: `sendAgain` follows as soon as it is. */
export function createOutbox({ onSignedOut, onDecided, onUnheard }) {
  /** By key; those that have arrived stay, to be recognised when they come back from the computer. */
  const said = new Map()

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
    setTimeout(() => attempt.abort(), PATIENCE)
    one.article.classList.add('sending')
    one.article.querySelector('.alarm')?.remove()
    const answer = await read(one)
      .then(
        (content) => post('/messages', { ...content, key, phone }, attempt.signal),
        () => new Response(null, { status: UNREADABLE }),
      )
      .catch(() => undefined)
    if (one.isSent || one.attempt !== attempt) return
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
    const again = element('button', { className: 'link', type: 'button', onclick: () => void deliver(key) }, t('Send again'))
    const told = refusal ? [refusal] : [t('Not sent'), again]
    one.article.append(element('p', { className: 'alarm' }, icon('circle-x'), ...told))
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
    /** What waits for an answer may have been sent into a connection that was dead. */
    sendAgain: () => waiting().forEach(([key]) => void deliver(key)),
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
