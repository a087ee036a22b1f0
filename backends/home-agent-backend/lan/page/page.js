/** The chat: what was said stands in the log, newest by the field. */
import { connect, isSignedIn, post } from './connection.js'
import { drawMedium, readFile } from './media.js'
import { drawSign, drawWords, element, icon } from './words.js'

const ANSWER = 'answer'
const NEAR = 80

const $ = (id) => document.getElementById(id)
const log = $('log')
const column = log.firstElementChild
const [chat, field, typing] = [document.querySelectorAll('header, main, footer'), $('message'), $('typing')]

/** Said here, by key: they come back from the computer. */
const sent = new Map()
/** By the number under which a message is edited. */
const messages = new Map()
let live
let liveText = ''
/** Of the program on the computer. */
let run
let answered
let answerKey
let attached = []

const connection = connect({ onEvent: take, onLost: showLost, onSignedOut: () => show(false) })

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
    ? 'Your computer can’t be reached.'
    : wait
      ? `Too many attempts. Try again in ${wait} s.`
      : 'That password is wrong.'
  wrong.hidden = false
  if (answer) password.setAttribute('aria-invalid', 'true')
}

$('show').onclick = ({ currentTarget }) => {
  const isShown = $('password').type === 'password'
  $('password').type = isShown ? 'text' : 'password'
  currentTarget.setAttribute('aria-pressed', String(isShown))
  currentTarget.setAttribute('aria-label', isShown ? 'Hide' : 'Show')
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
    live?.querySelector('.live')?.classList.remove('live')
    live = undefined
    liveText = ''
  },
  mine({ key, text, media }) {
    if (sent.has(key)) return settle(key)
    add(mine(text, media.map((one) => drawMedium(one))))
  },
  update({ keep, text }) {
    liveText = liveText.slice(0, keep) + text
    live ??= add(element('article', {}, words()))
    drawWords(live.firstElementChild, liveText)
    // The needle stands behind the last word.
    live.querySelector('.live')?.classList.remove('live')
    const blocks = live.querySelectorAll('p, li, pre')
    blocks[blocks.length - 1]?.classList.add('live')
  },
  reply(event) {
    const place = live ?? add(element('article', {}, words()))
    live = undefined
    liveText = ''
    fill(place, event)
  },
  post: (event) => fill(add(element('article', {}, words())), event),
  edit({ id, text }) {
    const place = messages.get(id)
    place?.querySelector('.buttons')?.remove()
    if (place) drawWords(place.querySelector('.words'), text)
  },
  media(event) {
    const place = add(element('article', {}, words(), drawMedium(event, event.text)))
    fill(place, { ...event, text: '' })
  },
  typing({ on }) {
    typing.hidden = !on
  },
  history({ messages: past }) {
    for (const shown of column.querySelectorAll('article:not(#typing)')) shown.remove()
    live = undefined
    liveText = ''
    for (const { role, text, media } of past) {
      const drawn = media.map((one) => drawMedium(one))
      if (role === 'user') add(mine(text, drawn))
      else fill(add(element('article', {}, words(), ...drawn)), { text })
    }
  },
}

const words = () => element('div', { className: 'words' })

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

function press(key, id, data, title) {
  if (data === ANSWER) return answer(id, title, key)
  for (const other of key.parentElement.children) other.setAttribute('aria-pressed', String(other === key))
  post('/messages', { key: newKey(), callback: data }).then(
    ({ ok }) => ok || key.setAttribute('aria-pressed', 'false'),
    () => key.setAttribute('aria-pressed', 'false'),
  )
}

function answer(id, title, key) {
  answerKey?.setAttribute('aria-pressed', 'false')
  answerKey = key
  key?.setAttribute('aria-pressed', 'true')
  answered = id
  $('to').hidden = !id
  $('to').firstElementChild.textContent = title ? `Answer to ${title}` : 'Answer'
  field.focus()
}
$('to').lastElementChild.onclick = () => answer()

function mine(text, media = []) {
  return element('article', { className: 'mine' }, ...media, element('div', { className: 'words' }, text))
}

function say(content, media) {
  const key = newKey()
  const article = add(mine(content.text ?? '', media))
  sent.set(key, { article, content: { ...content, key } })
  $('start').hidden = true
  showEnd()
  void deliver(key)
}

/** Under the same key, so that what did arrive isn't said twice. */
async function deliver(key) {
  const { article, content } = sent.get(key)
  article.classList.add('sending')
  article.querySelector('.alarm')?.remove()
  const answer = await post('/messages', content).catch(() => undefined)
  if (answer?.ok) return settle(key)
  if (answer?.status === 401) show(false)
  article.classList.remove('sending')
  const again = element('button', { className: 'link', type: 'button', onclick: () => void deliver(key) }, 'Send again')
  const reason = answer?.status === 413 ? 'Too large to send' : 'Not sent'
  article.append(element('p', { className: 'alarm' }, icon('circle-x'), reason, again))
}

function settle(key) {
  const { article } = sent.get(key)
  article.classList.remove('sending')
  article.querySelector('.alarm')?.remove()
}

$('composer').onsubmit = (event) => {
  event.preventDefault()
  const text = field.value.trim()
  if (!text && attached.length === 0) return
  const content = { ...(text && { text }), ...(answered && { reply_to: answered }) }
  for (const { kind, file } of attached) (content[kind] ??= []).push(file)
  const media = attached.map(({ kind, file, url }) =>
    drawMedium({ kind: { images: 'photo', audio: 'voice', documents: 'document' }[kind], url, name: file.filename }),
  )
  attached = []
  showAttached()
  field.value = ''
  if (answered) answer()
  say(content, media)
}

field.onkeydown = (event) => {
  // On a phone the key makes a new line, as everywhere there.
  const sends = event.key === 'Enter' && !event.shiftKey && !event.isComposing && matchMedia('(pointer: fine)').matches
  if (!sends) return
  event.preventDefault()
  $('composer').requestSubmit()
}

for (const button of $('start').querySelectorAll('button')) {
  button.onclick = () => say({ text: button.dataset.command }, [])
}

$('attach').onclick = () => $('files').click()
$('files').onchange = async ({ currentTarget }) => {
  const files = [...currentTarget.files]
  currentTarget.value = ''
  for (const file of files) attached.push({ ...(await readFile(file)), url: URL.createObjectURL(file), name: file.name })
  showAttached()
  field.focus()
}

function showAttached() {
  const chips = attached.map((one) => {
    const picture = one.kind === 'images' ? element('img', { src: one.url, alt: '' }) : icon(one.kind === 'audio' ? 'mic' : 'file-text')
    const chip = element('button', { type: 'button' }, picture, element('span', {}, one.name), icon('x'))
    chip.setAttribute('aria-label', `Remove ${one.name}`)
    chip.onclick = () => {
      attached = attached.filter((other) => other !== one)
      showAttached()
    }
    return chip
  })
  $('attached').replaceChildren(...chips)
  $('attached').hidden = chips.length === 0
}

/* Without a connection */

function showLost(isLost) {
  $('lost').hidden = !isLost
  document.querySelector('.send').disabled = isLost
  if (isLost) return
  for (const [key, { article }] of sent) if (article.querySelector('.alarm')) void deliver(key)
}
$('retry').onclick = () => void connection.again()

/** `randomUUID` exists only where the connection is encrypted. */
function newKey() {
  return [...crypto.getRandomValues(new Uint8Array(12))].map((byte) => byte.toString(16).padStart(2, '0')).join('')
}
