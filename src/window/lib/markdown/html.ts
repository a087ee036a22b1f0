/**
 * How Markdown becomes HTML, one token of the lexer at a time. Lists, tables and code are built of parts (items, rows,
 * lines) inside a shell, so that a long one can grow without being written again.
 */
import { Parser, Renderer, type Token, type Tokens } from 'marked'
import { t } from '../texts.ts'
import { languageOf } from './languages.ts'
import { partsInSheets, rowsInSheets } from './sheets.ts'

export interface MarkdownBlock {
  /** The shell's HTML before and after its parts. A block without parts is all `open`. */
  open: string
  close: string
  parts: string[]
  /** Where in the shell the parts stand: a selector, or '' for the outermost element. */
  place: string
}

class BlockRenderer extends Renderer {
  override paragraph(token: Tokens.Paragraph): string {
    return htmlOf(paragraphBlock(token))
  }

  /** What stands in a list's item without being a paragraph. */
  override text(token: Tokens.Text | Tokens.Escape): string {
    return 'tokens' in token && token.tokens ? partsInSheets(linesOf(token.tokens)) : super.text(token)
  }

  override code(token: Tokens.Code): string {
    return htmlOf(codeBlock(token))
  }

  override list(token: Tokens.List): string {
    return htmlOf(listBlock(token))
  }

  /** An item is spaced by what it holds itself, not by its neighbours, so a later item never changes an earlier one. */
  override listitem(item: Tokens.ListItem): string {
    const texts = item.tokens.filter((token) => token.type === 'text' || token.type === 'paragraph')
    const type = texts.length > 1 ? 'paragraph' : 'text'
    return `<li${item.task ? ' class="task"' : ''}>${this.parser.parse(item.tokens.map((token) => (texts.includes(token) ? { ...token, type } : token)))}</li>`
  }

  override checkbox({ checked }: Tokens.Checkbox): string {
    return checked ? '☑ ' : '☐ '
  }

  override table(token: Tokens.Table): string {
    return htmlOf(tableBlock(token))
  }

  override tablecell({ tokens, header, align }: Tokens.TableCell): string {
    const tag = header ? 'th' : 'td'
    return `<${tag}${align ? ` style="text-align:${align}"` : ''}>${this.parser.parseInline(withBreaks(tokens))}</${tag}>`
  }

  /** The application's own page never leaves its document; a new window goes to the system's browser. */
  override link(token: Tokens.Link): string {
    return super.link(token).replace(/^<a (?!href="#)/, '<a target="_blank" rel="noopener noreferrer" ')
  }
}

/** A cell has no other way to begin a line, so models write the tag. */
function withBreaks(tokens: Token[]): Token[] {
  return tokens.flatMap((token): Token[] => {
    if ('tokens' in token && token.tokens) return [{ ...token, tokens: withBreaks(token.tokens) }]
    if (token.type !== 'text') return [token]
    const lines = String(token.text).split(/<br *\/?>/i)
    return lines.flatMap((text, index) => [
      ...(index > 0 ? [{ type: 'br', raw: '' }] : []),
      { ...token, raw: text, text },
    ])
  })
}

const parser = new Parser({ renderer: new BlockRenderer() })

/** The block a top-level token makes; blank lines and link definitions make none. */
export function blockOf(token: Token): MarkdownBlock | null {
  switch (token.type) {
    case 'space':
    case 'def':
      return null
    case 'code':
      return codeBlock(token as Tokens.Code)
    case 'list':
      return listBlock(token as Tokens.List)
    case 'table':
      return tableBlock(token as Tokens.Table)
    case 'paragraph':
      return paragraphBlock(token as Tokens.Paragraph)
    default:
      return { open: parser.parse([token]).trim(), close: '', parts: [], place: '' }
  }
}

export function htmlOf({ open, parts, close, place }: MarkdownBlock): string {
  return open + (place === 'tbody' ? rowsInSheets(parts) : partsInSheets(parts)) + close
}

/** A short one is whole; a long one grows by its last lines. */
function paragraphBlock({ tokens }: Tokens.Paragraph): MarkdownBlock {
  const parts = linesOf(tokens)
  return parts.length === 1
    ? { open: `<p>${parts[0]}</p>`, close: '', parts: [], place: '' }
    : { open: '<p>', close: '</p>', parts, place: '' }
}

/** How many lines of a paragraph stand together. */
const LINES = 64

/** The browser lays out all lines of a text anew when one changes, which takes it minutes for a hundred thousand. */
function linesOf(tokens: Token[]): string[] {
  const sheets: Token[][] = [[]]
  let lines = 0
  for (const token of tokens) {
    sheets.at(-1)!.push(token)
    if (token.type === 'br' && ++lines % LINES === 0) sheets.push([])
  }
  const texts = sheets.map((sheet) => parser.parseInline(sheet))
  return texts.length === 1 ? texts : texts.map((text) => `<span class="lines">${text}</span>`)
}

function listBlock({ ordered, start, items }: Tokens.List): MarkdownBlock {
  const tag = ordered ? 'ol' : 'ul'
  // Said as a style, since the sanitizer lets no `start` through.
  const first = ordered && start !== 1 ? ` style="counter-reset:item ${Number(start) - 1}"` : ''
  return {
    open: `<${tag}${first}>`,
    close: `</${tag}>`,
    parts: items.map((item) => parser.renderer.listitem(item)),
    place: '',
  }
}

function tableBlock({ header, rows }: Tokens.Table): MarkdownBlock {
  const row = (cells: Tokens.TableCell[]): string =>
    `<tr>${cells.map((cell) => parser.renderer.tablecell(cell)).join('')}</tr>`
  return {
    open: `<div class="wide"><table><thead>${row(header)}</thead><tbody>`,
    close: '</tbody></table></div>',
    parts: rows.map(row),
    place: 'tbody',
  }
}

export function codeBlock({ text, lang }: Tokens.Code): MarkdownBlock {
  const language = languageOf(lang)
  return {
    open:
      `<div class="code" data-language="${language ?? ''}"><div class="code-head">` +
      `<span>${escapeHtml(language ? lang!.match(/^\S+/)![0].toUpperCase() : 'PLAINTEXT')}</span>` +
      `<button class="copy-code hidden"><span class="copy-icon"></span><span>${escapeHtml(t('COM_COPY'))}</span></button></div><pre><code>`,
    close: '</code></pre></div>',
    parts: codeLines(text).map((line) => `<span>${escapeHtml(line)}\n</span>`),
    place: 'code',
  }
}

/** A code token's text ends its last line only when that line is blank. */
export function codeLines(text: string): string[] {
  return text === '' ? [] : text.replace(/\n$/, '').split('\n')
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => ENTITIES[character]!)
}
