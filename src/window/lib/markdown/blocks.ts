/**
 * Reads Markdown that is still being written. Each reading goes on from the one before: what later text can't change
 * any more is settled, and only the rest is read again. So a token costs the same in a long answer as in a short one,
 * and blocks that didn't change are the same objects.
 */
import type { Links, Token, Tokens } from 'marked'
import { blockOf, codeLines, type MarkdownBlock } from './html.ts'
import { readTokens } from './tokens.ts'

export interface MarkdownReading {
  text: string
  blocks: MarkdownBlock[]
  /** How many of the blocks are settled. */
  settled: number
  /** The next block as far as it is settled: the first items, rows or lines of one that still grows. */
  grown: MarkdownBlock | null
  /** The lines that open that block; without them the rest would read as something else. */
  head: string
  /** What later text can still change. */
  rest: string
  /** Link definitions in what is settled, and in the rest. */
  links: Links
  openLinks: Links
}

const NOTHING: MarkdownReading = {
  text: '',
  blocks: [],
  settled: 0,
  grown: null,
  head: '',
  rest: '',
  links: {},
  openLinks: {},
}

export function readMarkdown(text: string, before: MarkdownReading = NOTHING): MarkdownReading {
  // Not startsWith, which looks at one character after the other.
  if (text.slice(0, before.text.length) !== before.text) return readMarkdown(text)

  const source = before.head + before.rest + text.slice(before.text.length).replaceAll('\r', '')
  const tokens = readTokens(source, before.links)
  // A link's definition may be used anywhere above it, also in what was settled.
  if (before !== NOTHING && JSON.stringify(linksIn(tokens)) !== JSON.stringify(before.openLinks))
    return readMarkdown(text)

  const blocks = tokens.map(blockOf)
  const first = blocks.findIndex((block) => block !== null)
  if (before.grown) {
    const { open, parts } = before.grown
    blocks[first] = { ...blocks[first]!, open, parts: parts.concat(blocks[first]!.parts) }
  }

  const cut = findCut(source, tokens)
  const growing = blocks[cut.token]
  const grownParts = growing ? growing.parts.slice(0, Math.max(0, growing.parts.length - cut.openParts)) : []
  return {
    text,
    blocks: before.blocks.slice(0, before.settled).concat(blocks.filter((block) => block !== null)),
    settled: before.settled + blocks.slice(0, cut.token).filter((block) => block !== null).length,
    grown: growing && grownParts.length > 0 ? { ...growing, parts: grownParts } : null,
    head: cut.head,
    rest: source.slice(cut.at),
    links: { ...linksIn(tokens.slice(0, cut.token)), ...before.links },
    openLinks: linksIn(tokens.slice(cut.token)),
  }
}

/** Of two definitions of a label the first one holds. */
function linksIn(tokens: Token[]): Links {
  const definitions = tokens.filter((token) => token.type === 'def') as Tokens.Def[]
  return Object.fromEntries(definitions.toReversed().map(({ tag, href, title }) => [tag, { href, title }]))
}

interface Cut {
  /** The first token that isn't settled. */
  token: number
  /** How many of its parts are read again; the ones before them are settled. */
  openParts: number
  head: string
  /** Where in the source the rest begins. */
  at: number
}

/**
 * A token is settled once the one after it has a whole first line: until then that line may turn out to belong to it.
 */
function findCut(source: string, tokens: Token[]): Cut {
  const starts = startsOf(tokens)
  let index = tokens.length - 1
  while (index > 0 && !(startsAnew(tokens[index]!, tokens[index - 1]!) && source.indexOf('\n', starts[index]) >= 0))
    index--
  return index < 0
    ? { token: 0, openParts: Infinity, head: '', at: 0 }
    : cutInside(source, tokens[index]!, index, starts[index]!)
}

/** What can begin right under a paragraph; any other line there may still turn out to belong to it. */
const INTERRUPTS = /^ {0,3}(?:#{1,6} |>|```|~~~|\*\*\*|(?:[-+*]|1[.)]) +\S)/

function startsAnew(token: Token, previous: Token): boolean {
  if (token.type === 'space' || token.type === 'def' || previous.type === 'def') return false
  return (
    previous.type !== 'paragraph' ||
    INTERRUPTS.test(token.raw) ||
    (token.type === 'table' && (token as Tokens.Table).rows.length > 0)
  )
}

/** Finds how far a list, a table or fenced code is settled: up to its last part, which may still grow. */
function cutInside(source: string, token: Token, index: number, start: number): Cut {
  if (token.type === 'list') {
    const { items } = token as Tokens.List
    const starts = startsOf(items, start)
    // An item that is only begun may turn out to be a line of the one before.
    const openParts = Math.min(items.length, source.indexOf('\n', starts.at(-1)) < 0 ? 2 : 1)
    return { token: index, openParts, head: '', at: starts.at(-openParts)! }
  }
  const fenced = token.type === 'code' && /^ {0,3}[`~]/.test(token.raw)
  if (!fenced && token.type !== 'table') return { token: index, openParts: Infinity, head: '', at: start }

  const parts = fenced ? codeLines((token as Tokens.Code).text).length : (token as Tokens.Table).rows.length
  const openParts = Math.min(parts, 1)
  const body = afterLines(source, start, fenced ? 1 : 2)
  return { token: index, openParts, head: source.slice(start, body), at: afterLines(source, body, parts - openParts) }
}

function startsOf(tokens: { raw: string }[], from = 0): number[] {
  let at = from
  return tokens.map(({ raw }) => (at += raw.length) - raw.length)
}

function afterLines(source: string, from: number, count: number): number {
  let at = from
  for (let line = 0; line < count; line++) {
    const end = source.indexOf('\n', at)
    if (end < 0) return source.length
    at = end + 1
  }
  return at
}
