/** Telegram's HTML, read by its documented rules. */
const TAGS = new Set('a b strong i em s strike del u ins tg-spoiler tg-emoji span pre code blockquote'.split(' '))
/**
 * Keys are lower case because PIECE ignores case and the lookup lowers what it matched, so "&LT;"
 * reads as "<".
 */
const NAMED: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"' }
/** A tag with its attributes, an entity, or text. */
const PIECE = /<(\/?)([^\s<>]*)((?:"[^"]*"|'[^']*'|[^>"'])*)(>?)|&(?:#(\d+)|#x([\da-f]+)|(lt|gt|amp|quot));?|[^<&]+|&/gi

/** What the person reads. Fails in Telegram's words. */
export function readMarkup(html: string): string {
  const open: string[] = []
  let text = ''
  for (const match of html.matchAll(PIECE)) {
    const [piece, slash, name = '', , close, decimal, hexadecimal, entity] = match
    const tag = name.toLowerCase()
    const refuse = (reason: string) => {
      // match.index counts UTF-16 units, so the text before the match is measured again in bytes:
      // for "é<x>" the offset is 2, not 1.
      throw new Error(`can't parse entities: ${reason} at byte offset ${Buffer.byteLength(html.slice(0, match.index))}`)
    }
    if (entity) text += NAMED[entity.toLowerCase()]
    else if (decimal ?? hexadecimal) text += String.fromCodePoint(decimal ? +decimal : parseInt(hexadecimal!, 16))
    else if (close === undefined) text += piece
    else if (!close) refuse(slash ? 'Unclosed end tag' : 'Unclosed start tag')
    else if (slash) {
      // Tags must close innermost first. A bare "</>" has an empty name, so it passes the
      // comparison below and closes whichever tag is on top.
      const expected = open.pop()
      if (!expected) refuse('Unexpected end tag')
      if (tag && tag !== expected) refuse(`Unmatched end tag, expected "</${expected}>", found "</${tag}>",`)
    } else {
      if (!TAGS.has(tag)) refuse(`Unsupported start tag "${tag}"`)
      // Telegram takes these, and shows something else than was meant.
      const isInCode = open.includes('code') || (open.includes('pre') && tag !== 'code')
      // Inside code nothing may open, inside pre only code: "<pre><code>" passes, "<pre><b>"
      // fails. A link or block quote may not hold another of its kind, while b within b passes.
      if (isInCode || (open.includes(tag) && (tag === 'blockquote' || tag === 'a'))) refuse(`Misplaced tag "${tag}"`)
      open.push(tag)
    }
  }
  if (open.length > 0) {
    throw new Error(`can't parse entities: Can't find end tag corresponding to start tag "${open.at(-1)}"`)
  }
  return text
}
