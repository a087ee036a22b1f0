/** Turns an answer's Markdown into the small markups of messengers. What differs between them stands in their dialects. */
import type { MarkedToken, Token, Tokens } from 'marked'
import { readTokens } from '../markdown/tokens.ts'

/**
 * `content` arrives converted and escaped, so a dialect only wraps it. `code`, `codeBlock` and
 * `href` get the raw text, and the dialect has to escape that itself.
 */
export interface Dialect {
  strong(content: string): string
  emphasis(content: string): string
  strike(content: string): string
  code(text: string): string
  /** `info` is what stands behind the opening fence. */
  codeBlock(text: string, info: string): string
  /** Nothing for an address that can't be a link there. */
  link(href: string, content: string): string | undefined
  quote(content: string): string
}

/**
 * The ampersand goes first. Were it last, `<` would become `&lt;` and then `&amp;lt;`.
 */
export const escapeText = (text: string) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;')

/** Throws only what the lexer throws. */
export function convertMarkdown(markdown: string, dialect: Dialect): string {
  // Empty lines are reduced while the marks still stand in the code, and only then do the marks
  // go. Code of `a`, two empty lines and `b` has a mark after each line break, so there are never
  // three breaks in a row to shorten.
  const converted = renderTokens(readTokens(markdown), dialect)
  return oneEmptyLine(converted).replaceAll(CODE_LINE, '').trim()
}

/** Begins each further line of code, whose empty lines stay. */
const CODE_LINE = '\0'

const oneEmptyLine = (text: string) => text.replace(/\n{3,}/g, '\n\n')

function renderTokens(tokens: readonly Token[] | undefined, dialect: Dialect): string {
  return (tokens ?? []).map((token) => renderToken(token as MarkedToken, dialect)).join('')
}

function renderToken(token: MarkedToken, dialect: Dialect): string {
  // A function, so that children are rendered only where a case needs them, and with the dialect
  // of this call.
  const inner = () => renderTokens((token as Tokens.Generic).tokens, dialect)
  switch (token.type) {
    case 'text':
      return token.tokens ? inner() : escapeText(token.text)
    case 'escape':
      return escapeText(token.text)
    case 'strong':
      return dialect.strong(inner())
    case 'em':
      return dialect.emphasis(inner())
    case 'del':
      return dialect.strike(inner())
    case 'codespan':
      return dialect.code(token.text)
    case 'br':
    case 'space':
      // Together with the two breaks of a paragraph this makes three, which `oneEmptyLine` brings
      // back to two.
      return '\n'
    case 'link':
      // If the dialect refuses the address, the label stays as plain text:
      // `[js](javascript:alert)` becomes `js`.
      return dialect.link(token.href, inner()) ?? inner()
    case 'image':
      return escapeText(token.text || token.title || '')
    case 'paragraph':
      return `${inner()}\n\n`
    case 'heading':
      // A second pair of stars would show.
      return `${dialect.strong(renderTokens(token.tokens, { ...dialect, strong: (content) => content }))}\n\n`
    case 'code':
      return `${dialect.codeBlock(token.text, token.lang ?? '').replaceAll('\n', `\n${CODE_LINE}`)}\n`
    case 'blockquote':
      return `${dialect.quote(oneEmptyLine(inner()).trim())}\n\n`
    case 'list':
      return `${renderList(token, dialect)}\n`
    case 'hr':
      return '\n———\n\n'
    case 'table':
      // The header is simply the first row. Cells are taken as their source text, so marks inside
      // a cell stay as they were typed.
      return `${[token.header, ...token.rows]
        .map((row) => row.map(({ text }) => escapeText(text)).join(' | '))
        .join('\n')}\n`
    // Raw HTML ends up here and is escaped, so that `<b>raw</b>` is shown and not obeyed.
    default: {
      const { tokens, text } = token as Tokens.Generic
      return tokens ? inner() : escapeText(typeof text === 'string' ? text : '')
    }
  }
}

function renderList({ ordered, start, items }: Tokens.List, dialect: Dialect): string {
  const first = Number(start) || 1
  // A task shows its box instead of a bullet; in an ordered list the box follows the number.
  const markOf = ({ task, checked }: Tokens.ListItem) => (task ? (checked ? '☑ ' : '☐ ') : ordered ? '' : '• ')
  return items
    .map((item, index) => `${ordered ? `${first + index}. ` : ''}${markOf(item)}${renderListItem(item, dialect)}\n`)
    .join('')
}

function renderListItem({ tokens }: Tokens.ListItem, dialect: Dialect): string {
  return (tokens as MarkedToken[])
    .map((token) => {
      // Without the line breaks at its end, a paragraph is followed by the item's next block on
      // the very next line.
      const block = renderToken(token, dialect).trimEnd()
      // Each level of nesting passes here once more and so gains two blanks. The lookahead leaves
      // empty lines empty.
      return token.type === 'list' ? block.replace(/^(?=.)/gm, '  ') : block
    })
    .filter(Boolean)
    .join('\n')
}

/** The first `limit` units, and never half a sign. */
export function cut(text: string, limit: number): string {
  // If the last unit kept were the first half of a surrogate pair, the cut falls one earlier: `a😀`
  // cut at 2 gives `a`. Past the end of the text `charAt` gives nothing, and the whole text stays.
  const end = /[\uD800-\uDBFF]/.test(text.charAt(limit - 1)) ? limit - 1 : limit
  return text.slice(0, end)
}
