/**
 * Draws what the application writes: Markdown, in which control characters mark thoughts and emphasis. Nothing in it becomes
 * markup of its own, and a sign at the start of a line becomes an icon.
 */
import { Marked } from './marked.js'
import { t } from './language.js'

/** Label and body of a block of thoughts. A block that is still written may lack its end, and has no label. */
const THOUGHTS = /\u0001([^\u0002]*)\u0002([^\u0003]*)\u0003?/
const LINK = /^(https?:|mailto:)/i
const PERCENT = /^⬇.*?(?:(\d+)\s?%|%(\d+))/mu
/** Lists that messengers draw as they are; a line of another kind behind one isn't part of it. */
const CODE_OR_DOT = /```[^]*?(?:```|$(?![^]))|^• (.*)(\n(?=[^•\s]))?/gm

const SIGNS = {
  '✅': ['circle-check', 'good'],
  '✔': ['check', 'good'],
  '❌': ['circle-x', 'alarm'],
  '✖': ['x'],
  '⚠': ['triangle-alert', 'wait'],
  '⏸': ['hand', 'wait'],
  '⏳': ['clock'],
  '🤔': ['clock'],
  '⌛': ['clock'],
  '⬇': ['download'],
  '⏹': ['square'],
  '⏩': ['download'],
  '🎨': ['image'],
  '🖼': ['image'],
  '🤖': ['bot'],
  '💬': ['message-circle'],
  '➡': ['arrow-right'],
  '📂': ['history'],
  '📜': ['history'],
  '📭': ['history'],
  '🆕': ['plus'],
  '📄': ['file-text'],
  '🔒': ['lock'],
  '🔧': ['wrench'],
  '🎙': ['mic'],
  'ℹ': ['info'],
}
const SIGN = new RegExp(`^\\s*(${Object.keys(SIGNS).join('|')})\\uFE0F?\\s*`, 'u')

const escape = (text) =>
  text.replace(/[&<>"']/g, (letter) => ({ '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' })[letter])

const markdown = new Marked({
  gfm: true,
  breaks: true,
  renderer: {
    html: ({ text }) => escape(text),
    image: ({ text }) => escape(text),
    link({ href, tokens }) {
      const label = this.parser.parseInline(tokens)
      return LINK.test(href) ? `<a href="${escape(href)}" target="_blank" rel="noopener noreferrer">${label}</a>` : label
    },
  },
  extensions: [
    {
      name: 'emphasis',
      level: 'inline',
      start: (text) => text.indexOf('\u0005'),
      tokenizer(text) {
        const [raw, words] = /^\u0005([^\u0006]*)\u0006?/.exec(text) ?? []
        return raw && { type: 'emphasis', raw, words }
      },
      renderer: ({ words }) => `<em>${escape(words)}</em>`,
    },
  ],
})

export function icon(name, kind = '') {
  const drawing = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  drawing.setAttribute('class', `i ${kind}`)
  const use = document.createElementNS('http://www.w3.org/2000/svg', 'use')
  use.setAttribute('href', `#${name}`)
  drawing.append(use)
  return drawing
}

export function element(name, properties = {}, ...children) {
  const made = Object.assign(document.createElement(name), properties)
  made.append(...children)
  return made
}

/** A sign that stands before the words becomes an icon; also in the label of a button. */
export function drawSign(first) {
  while (first && first.nodeType !== Node.TEXT_NODE) first = first.firstChild
  const found = first && SIGN.exec(first.data)
  if (!found) return
  first.data = first.data.slice(found[0].length)
  first.before(icon(...SIGNS[found[1]]))
  // Who speaks, above what is said.
  if (found[1] === '🤖' && first.nextSibling) first.replaceWith(element('b', {}, first.data))
}

export function gauge(at) {
  const drawn = element('i', { className: 'gauge' }, element('i'))
  drawn.style.setProperty('--at', String(at))
  return drawn
}

/** Replaces what `place` shows. Thoughts are open while they grow, unless somebody closed them. */
export function drawWords(place, text) {
  const before = [...place.querySelectorAll('details')]
  const drawn = []
  let rest = text
  for (let found; (found = THOUGHTS.exec(rest)); rest = rest.slice(found.index + found[0].length)) {
    drawn.push(...draw(rest.slice(0, found.index)), thoughts(found[1], found[2], before.shift()))
  }
  place.replaceChildren(...drawn, ...draw(rest))
  const percent = PERCENT.exec(text)
  if (percent) place.append(gauge((percent[1] ?? percent[2]) / 100))
}

function thoughts(label, body, before) {
  const summary = element('summary', {}, label || t('Thinking'), icon('chevron-down'))
  const isSame = before?.className === (label && 'done')
  const open = isSame ? before.open : !label
  return element('details', { open, className: label && 'done' }, summary, element('div', {}, ...draw(body)))
}

function draw(text) {
  if (!text.trim()) return []
  const template = element('template')
  template.innerHTML = markdown.parse(text.trim().replace(CODE_OR_DOT, (found, item, end) => (item === undefined ? found : `- ${item}${end ? '\n\n' : ''}`)))
  for (const block of template.content.querySelectorAll('p, li, em')) drawSign(block)
  for (const lineEnd of template.content.querySelectorAll('br')) drawSign(lineEnd.nextSibling)
  return [...template.content.children]
}
