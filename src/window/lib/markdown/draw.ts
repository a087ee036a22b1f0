/** Puts blocks into the page and touches only what changed since the last time, down to the line of code that grows. */
import { colourCode } from './highlight.ts'
import { htmlOf, type MarkdownBlock } from './html.ts'
import { sanitizeMarkdown } from './sanitize.ts'
import { addChild, alignTables, BLOCKS, childAt, PARTS, removeChild } from './sheets.ts'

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
      if (!element) addChild(root, index, elements[index]!, BLOCKS)
    }
    alignTables(elements[index]!)
    for (const code of elements[index]!.querySelectorAll<HTMLElement>('.code[data-language] code')) {
      const language = code.closest<HTMLElement>('.code')!.dataset.language
      if (language) colourCode(code, language)
    }
  }
  for (const element of elements.splice(blocks.length)) removeChild(root, element)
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
  const place = placeOf(element, block)
  const { open, close, parts } = block
  const grown = elementFrom(open + parts.slice(kept).join('') + close)
  for (const [index, part] of [...placeOf(grown, block).children].entries()) {
    const old = childAt(place, kept + index, PARTS)
    if (old) become(old, part)
    else addChild(place, kept + index, part, PARTS)
  }
  for (let old; (old = childAt(place, parts.length, PARTS));) removeChild(place, old)
}

/** What a text has begun with stays on the page, so that a passage that the user has marked in it stays marked. */
function become<Kind extends ChildNode>(old: Kind, next: Kind): Kind {
  if (old instanceof Text && next instanceof Text && next.data.startsWith(old.data)) {
    if (next.length > old.length) old.appendData(next.data.slice(old.length))
  } else if (old instanceof Element && next instanceof Element && canGrow(old, next)) {
    // A line of code that stays keeps its colours.
    if (!next.closest('.code') || old.textContent !== next.textContent) replaceChildren(old, next)
  } else {
    old.replaceWith(next)
    return next
  }
  return old
}

/** Code is coloured line by line, and knows by its element how far: only more of the same may take its place. */
function canGrow(old: Element, next: Element): boolean {
  const isMore = !next.matches('.code') || next.textContent.startsWith(old.textContent.slice(0, -1))
  return isMore && old.cloneNode().isEqualNode(next.cloneNode())
}

function replaceChildren(place: Element, grown: Element): void {
  const old = [...place.childNodes]
  const next = [...grown.childNodes]
  for (const node of old.splice(next.length)) node.remove()
  for (const [index, node] of old.entries()) become(node, next[index]!)
  // One by one: a call takes only so many arguments.
  for (const node of next.slice(old.length)) place.append(node)
}

const elementOf = (block: MarkdownBlock) => elementFrom(htmlOf(block))

/** One element a block, so that blocks and elements count alike. Each reads from the side where its own script begins. */
function elementFrom(html: string): Element {
  const nodes = sanitizeMarkdown(html)
  let element = nodes.childNodes.length === 1 ? nodes.firstElementChild : null
  if (!element) {
    element = document.createElement('div')
    element.append(nodes)
  }
  element.setAttribute('dir', 'auto')
  // The window's own title is the only one of the first level.
  const level = /^H([1-6])$/.exec(element.tagName)?.[1]
  if (level) element.setAttribute('aria-level', String(Number(level) + 1))
  if (ENDLESS_WORD.test(element.textContent)) element.classList.add('endless')
  return element
}
