/** Puts blocks into the page and touches only what changed since the last time, down to the line of code that grows. */
import { colourCode } from './highlight.ts'
import type { MarkdownBlock } from './html.ts'
import { sanitizeMarkdown } from './sanitize.ts'

/** How many blocks stand together. */
const SHEET = 16

/** A model that has lost itself writes the same letter until it is stopped. */
const ENDLESS_WORD = /\S{1000}/

/** The element of each block, in order. */
const elementsIn = new WeakMap<HTMLElement, Element[]>()

export function drawBlocks(root: HTMLElement, blocks: MarkdownBlock[], drawn: MarkdownBlock[]): void {
  const elements = (drawn.length > 0 && elementsIn.get(root)) || []
  elementsIn.set(root, elements)
  let index = 0
  while (index < blocks.length && index < drawn.length && same(blocks[index]!, drawn[index]!)) index++
  for (; index < blocks.length; index++) {
    const block = blocks[index]!
    const element = elements[index]
    const kept = element ? keptParts(block, drawn[index]) : 0
    if (element && kept > 0) grow(element, block, kept)
    else {
      elements[index] = element ? become(element, elementOf(block)) : elementOf(block)
      if (!element) sheetFor(root, index).append(elements[index]!)
    }
    for (const code of elements[index]!.querySelectorAll<HTMLElement>('.code[data-language] code')) {
      const language = code.closest<HTMLElement>('.code')!.dataset.language
      if (language) colourCode(code, language)
    }
  }
  for (const element of elements.splice(blocks.length)) {
    const sheet = element.parentElement!
    element.remove()
    if (sheet !== root && !sheet.hasChildNodes()) sheet.remove()
  }
}

/**
 * The browser looks at every child of an element that grows. So a long text is laid in sheets: a new word then costs the
 * same however much stands above it.
 */
function sheetFor(root: HTMLElement, index: number): Element {
  if (index < SHEET) return root
  if (index % SHEET > 0) return root.lastElementChild!
  const sheet = document.createElement('div')
  sheet.className = 'sheet'
  root.append(sheet)
  return sheet
}

/** What differs is nearly always the last part, so that is looked at first. */
function same(one: MarkdownBlock, other: MarkdownBlock): boolean {
  return (
    one === other ||
    (one.open === other.open &&
      one.parts.length === other.parts.length &&
      one.parts.at(-1) === other.parts.at(-1) &&
      one.parts.every((part, index) => part === other.parts[index]))
  )
}

/** How many parts on the page stay; 0 when the block is another one. A growing block changes its last part or two. */
function keptParts(block: MarkdownBlock, drawn: MarkdownBlock | undefined): number {
  if (!drawn || drawn.open !== block.open || drawn.place !== block.place) return 0
  let kept = Math.max(0, drawn.parts.length - 2)
  if (block.parts[kept - 1] !== drawn.parts[kept - 1]) return 0
  while (kept < drawn.parts.length && block.parts[kept] === drawn.parts[kept]) kept++
  return kept
}

function placeOf(element: Element, { place }: MarkdownBlock): Element {
  return place ? element.querySelector(place)! : element
}

function grow(element: Element, block: MarkdownBlock, kept: number): void {
  const grown = elementOf({ ...block, parts: block.parts.slice(kept) })
  replaceFrom(kept, placeOf(element, block), placeOf(grown, block))
}

/** What a text has begun with stays on the page, so that a passage that the user has marked in it stays marked. */
function become<Kind extends ChildNode>(old: Kind, next: Kind): Kind {
  if (old instanceof Text && next instanceof Text && next.data.startsWith(old.data)) {
    if (next.length > old.length) old.appendData(next.data.slice(old.length))
  } else if (old instanceof Element && next instanceof Element && canGrow(old, next)) replaceFrom(0, old, next)
  else {
    old.replaceWith(next)
    return next
  }
  return old
}

/** Code is coloured line by line, and knows by its element how far. */
function canGrow(old: Element, next: Element): boolean {
  return !next.matches('.code') && old.cloneNode().isEqualNode(next.cloneNode())
}

function replaceFrom(kept: number, place: Element, grown: Element): void {
  const old = [...place.childNodes].slice(kept)
  const next = [...grown.childNodes]
  for (const node of old.splice(next.length)) node.remove()
  for (const [index, node] of old.entries()) become(node, next[index]!)
  place.append(...next.slice(old.length))
}

/** One element a block, so that blocks and elements count alike. Each reads from the side where its own script begins. */
function elementOf({ open, parts, close }: MarkdownBlock): Element {
  const nodes = sanitizeMarkdown(open + parts.join('') + close)
  let element = nodes.childNodes.length === 1 ? nodes.firstElementChild : null
  if (!element) {
    element = document.createElement('div')
    element.append(nodes)
  }
  element.setAttribute('dir', 'auto')
  if (ENDLESS_WORD.test(element.textContent)) element.classList.add('endless')
  return element
}
