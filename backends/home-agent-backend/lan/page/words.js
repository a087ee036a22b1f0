/**
 * Draws what the application writes: Markdown, in which control characters mark thoughts and emphasis. Nothing in it becomes
 * markup of its own, and a sign at the start of a line becomes an icon.
 */
import { AnswerTokenizer } from './answerMarkdown.js'
import { t } from './language.js'
import { Marked } from './marked.js'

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
    // A table's cell has no other way to begin a line.
    html: ({ text }) => (/^<br *\/?>$/i.test(text) ? '<br>' : escape(text)),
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

/** What a place shows, block by block: of a text that grows only its end is drawn anew. */
const shown = new WeakMap()

/** Replaces what `place` shows. Thoughts are open while they grow, unless somebody closed them. */
export function drawWords(place, text) {
  const [before, blocks] = [shown.get(place) ?? [], blocksOf(text)]
  let same = 0
  while (same < before.length && before[same].source === blocks[same]?.source) same += 1
  blocks.forEach((block, index) => (block.nodes = index < same ? before[index].nodes : draw(block, before[index])))
  shown.set(place, blocks)
  const nodes = blocks.flatMap((block) => block.nodes)
  for (const old of [...place.childNodes]) if (!nodes.includes(old)) old.remove()
  place.append(...nodes.filter((node) => node.parentNode !== place))
  const percent = PERCENT.exec(text)
  if (percent) place.append(gauge((percent[1] ?? percent[2]) / 100))
}

function blocksOf(text) {
  const blocks = []
  let rest = text
  for (let found; (found = THOUGHTS.exec(rest)); rest = rest.slice(found.index + found[0].length)) {
    blocks.push(...paragraphsOf(rest.slice(0, found.index)), { source: found[0], label: found[1], thoughts: found[2] })
  }
  return [...blocks, ...paragraphsOf(rest)]
}

function paragraphsOf(text) {
  const withLists = text.replace(CODE_OR_DOT, (found, item, end) => (item === undefined ? found : `- ${item}${end ? '\n\n' : ''}`))
  const options = { ...markdown.defaults, tokenizer: new AnswerTokenizer() }
  const tokens = markdown.lexer(withLists.trim(), options).filter(({ type }) => type !== 'space')
  return tokens.map((token) => ({ source: token.raw, token }))
}

function draw({ token, label, thoughts }, before) {
  if (!token) {
    const isSame = before?.thoughts !== undefined && before.label === label
    const [details] = isSame ? before.nodes : [drawThoughts(label)]
    drawWords(details.lastChild, thoughts)
    return [details]
  }
  const template = element('template')
  template.innerHTML = markdown.parser([token])
  for (const block of template.content.querySelectorAll('p, li, em')) drawSign(block)
  for (const lineEnd of template.content.querySelectorAll('br')) drawSign(lineEnd.nextSibling)
  return [...template.content.children]
}

function drawThoughts(label) {
  const summary = element('summary', {}, label || t('Thinking'), icon('chevron-down'))
  return element('details', { open: !label, className: label && 'done' }, summary, element('div'))
}
