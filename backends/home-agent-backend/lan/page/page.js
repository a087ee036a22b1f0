/** The chat: what was said stands in the log, newest by the field. */
import { createAttachments, drawAttached } from './attachments.js'
import { connect, isSignedIn, post } from './connection.js'
import { t } from './language.js'
import { drawMedium } from './media.js'
import { createOutbox } from './outbox.js'
import { drawSign, drawWords, element, icon } from './words.js'

const ANSWER = 'answer'
const NEAR = 80
const BEGUN = 'begun'
/** A page that opens gets all that was said before in one go; a screen reader says only what comes later. */
const CATCHING_UP = 1000

const $ = (id) => document.getElementById(id)
const log = $('log')
const column = log.firstElementChild
const [chat, field, typing] = [document.querySelectorAll('header, main, footer'), $('message'), $('typing')]

/** By the number under which a message is edited. */
const messages = new Map()
let live
let liveText = ''
/** Of the program on the computer. */
let run
let answered
let answerKey

const connection = connect({ onEvent: take, onLost: showLost, onSignedOut: () => show(false) })
const outbox = createOutbox({
  onSignedOut: () => show(false),
  onDecided: (article) => article.matches('.mine') && add(article),
  onUnheard: connection.again,
})
const attachments = createAttachments($('files'), $('attached'))

void isSignedIn().then((yes) => {
  show(yes !== false)
  if (yes === undefined) showLost(true)
})

function show(isSignedInNow) {
  for (const part of chat) part.hidden = !isSignedInNow
  $('signin').hidden = isSignedInNow
  if (isSignedInNow) connection.open()
  else $('password').focus()
}

/* Signing in */

$('signin').onsubmit = async (event) => {
  event.preventDefault()
  const [password, wrong] = [$('password'), $('wrong')]
  wrong.hidden = true
  password.removeAttribute('aria-invalid')
  const answer = await post('/sign-in', { password: password.value }).catch(() => undefined)
  if (answer?.ok) {
    password.value = ''
    return show(true)
  }
  const wait = answer?.headers.get('Retry-After')
  wrong.lastElementChild.textContent = !answer
    ? t('Your computer can’t be reached.')
    : wait
      ? t('Too many attempts. Try again in {seconds} s.', { seconds: wait })
      : t('That password is wrong.')
  wrong.hidden = false
  if (answer) password.setAttribute('aria-invalid', 'true')
}

$('show').onclick = ({ currentTarget }) => {
  const isShown = $('password').type === 'password'
  $('password').type = isShown ? 'text' : 'password'
  currentTarget.setAttribute('aria-pressed', String(isShown))
  currentTarget.setAttribute('aria-label', isShown ? t('Hide') : t('Show'))
}

/* What comes */

function take(event) {
  handlers[event.type]?.(event)
  $('start').hidden = column.querySelectorAll('article:not(#typing)').length > 0
  if (event.type === 'history') showEnd()
}

/** Whoever reads the newest goes on doing so: also when a picture gets its height, or a keyboard takes the room. */
let [isAtEnd, top] = [true, 0]
log.onscroll = () => {
  const isNear = log.scrollHeight - log.scrollTop - log.clientHeight < NEAR
  // Only a hand scrolls back; what is new below isn't left behind.
  if (isNear || log.scrollTop < top) isAtEnd = isNear
  top = log.scrollTop
}
const room = new ResizeObserver(() => isAtEnd && showEnd())
room.observe(log)
room.observe(column)

function showEnd() {
  isAtEnd = true
  log.scrollTop = log.scrollHeight
}

const handlers = {
  run({ run: next }) {
    typing.hidden = true
    if (next === run) return
    run = next
    setTimeout(() => (column.ariaLive = 'polite'), CATCHING_UP)
    if (live) finish()
  },
  mine({ key, text, media }) {
    if (!outbox.hasArrived(key)) add(mine(text, media.map((one) => drawMedium(one))))
  },
  update({ keep, text }) {
    liveText = liveText.slice(0, keep) + text
    live ??= add(quiet(theirs()))
    drawWords(live.firstElementChild, liveText)
    // The needle stands behind the last word.
    live.querySelector('.live')?.classList.remove('live')
    const blocks = live.querySelectorAll('p, li, pre')
    blocks[blocks.length - 1]?.classList.add('live')
  },
  reply(event) {
    fill(live ? finish() : add(theirs()), event)
  },
  post: (event) => fill(add(theirs()), event),
  edit({ id, text }) {
    const place = messages.get(id)
    for (const settled of place?.querySelectorAll('.buttons, .alarm') ?? []) settled.remove()
    if (!place) return
    drawWords(place.querySelector('.words'), text)
    // Its end is worth saying, each per cent isn't.
    place.ariaLive = place.querySelector('.gauge') ? 'off' : null
  },
  media(event) {
    const place = add(theirs({ className: 'medium' }, drawMedium(event, event.text)))
    fill(place, { ...event, text: '' })
  },
  typing({ on }) {
    typing.hidden = !on
  },
  history({ messages: past }) {
    while (typing.previousElementSibling.matches('article')) typing.previousElementSibling.remove()
    live = undefined
    liveText = ''
    for (const { role, text, media } of past) {
      const drawn = media.map((one) => drawMedium(one))
      if (role === 'user') add(quiet(mine(text, drawn)))
      else fill(add(quiet(theirs({}, ...drawn))), { text })
    }
  },
}

const theirs = (properties, ...media) =>
  element('article', { ariaLabel: 'Zembrix', ...properties }, element('div', { className: 'words' }), ...media)

/** For what a screen reader shall find, but not say by itself. */
const quiet = (article) => Object.assign(article, { ariaLive: 'off' })

/** Another takes the place of the message that grew there: only what comes into the log is said, and that once. */
function finish() {
  const finished = theirs()
  drawWords(finished.firstElementChild, liveText)
  live.replaceWith(finished)
  live = undefined
  liveText = ''
  return finished
}

function add(article) {
  typing.before(article)
  return article
}

function fill(place, { id, text, buttons, answer_title: title }) {
  if (id) messages.set(id, place)
  drawWords(place.querySelector('.words'), text)
  if (!buttons) return
  const keys = buttons.flat().map(({ text: label, data }) => {
    const isYes = label.startsWith('✅')
    const key = element('button', { className: 'button', type: 'button' }, isYes ? label.slice(1) : label)
    if (isYes) {
      key.classList.add('primary')
      key.prepend(icon('check'))
    } else drawSign(key)
    key.onclick = () => press(key, id, data, title)
    return key
  })
  const isList = buttons.length > 1
  place.append(element('p', { className: `buttons${isList ? ' rows' : ''}` }, ...keys))
}

/* What goes */

/** By message, what was tapped last. */
const taps = new Map()

function press(key, id, data, title) {
  if (data === ANSWER) return answer(id, title, key)
  const row = key.parentElement
  for (const other of row.children) other.setAttribute('aria-pressed', String(other === key))
  outbox.forget(taps.get(row))
  taps.set(row, outbox.send(row.parentElement, { callback: data }, { isKept: false }))
}

function answer(id, title, key) {
  answerKey?.setAttribute('aria-pressed', 'false')
  answerKey = key
  key?.setAttribute('aria-pressed', 'true')
  answered = id && { id, title }
  $('to').hidden = !id
  $('to').firstElementChild.textContent = title ? t('Answer to {title}', { title }) : t('Answer')
  field.focus()
  keepBegun()
}
$('to').lastElementChild.onclick = () => answer()

function mine(text, media = []) {
  return element('article', { className: 'mine', ariaLabel: t('You') }, ...media, element('div', { className: 'words' }, text))
}

/** It stands last until it has arrived: the computer may be writing something else. */
function say({ text, media, content, key }) {
  const article = mine(text ?? '', media)
  column.append(article)
  outbox.send(article, content, { key })
  $('start').hidden = true
  showEnd()
}

$('composer').onsubmit = (event) => {
  event.preventDefault()
  const text = field.value.trim()
  if (!text && attachments.isEmpty()) return
  const message = { ...(text && { text }), ...(answered && { reply_to: answered.id }) }
  field.value = ''
  say({ text, ...attachments.takeInto(message) })
  if (answered) answer()
  sessionStorage.removeItem(BEGUN)
}

/** Phones end pages by themselves, in the middle of a sentence. */
function keepBegun() {
  sessionStorage.setItem(BEGUN, JSON.stringify({ text: field.value, ...answered }))
}
field.oninput = keepBegun

const begun = JSON.parse(sessionStorage.getItem(BEGUN) ?? '{}')
field.value = begun.text ?? ''
if (begun.id) answer(begun.id, begun.title)

field.onkeydown = (event) => {
  // On a phone the key makes a new line, as everywhere there.
  const sends = event.key === 'Enter' && !event.shiftKey && !event.isComposing && matchMedia('(pointer: fine)').matches
  if (!sends) return
  event.preventDefault()
  $('composer').requestSubmit()
}

for (const button of $('start').querySelectorAll('button')) {
  const { command: text } = button.dataset
  button.onclick = () => say({ text, content: { text } })
}

$('attach').onclick = () => $('files').click()

/* Without a connection */

function showLost(isLost) {
  $('lost').hidden = !isLost
  document.querySelector('.send').disabled = isLost
  if (isLost) return
  outbox.sendAgain()
  for (const picture of document.images) if (picture.complete && !picture.naturalWidth) picture.src = picture.src
}
$('retry').onclick = () => void connection.again()

for (const [key, content] of outbox.left()) say({ text: content.text, media: drawAttached(content), content, key })
