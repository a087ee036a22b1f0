/**
 * The browser looks at every child of an element that grows. So a long text is laid in sheets: a new word then costs the
 * same however much stands above it. The first sheet is the element itself, since most texts need no other.
 */
export interface Sheets {
  /** How many children stand together. */
  size: number
  tag: 'div' | 'span'
  className: string
}

/** Those of a whole text. */
export const BLOCKS: Sheets = { size: 16, tag: 'div', className: 'sheet' }
/** Those of one block: its items or lines. A paragraph holds no `div`. */
export const PARTS: Sheets = { size: 256, tag: 'span', className: 'part-sheet' }

/** The HTML of many parts, as they would stand there if they had come one by one. */
export function partsInSheets(parts: string[]): string {
  const { size, tag, className } = PARTS
  let html = parts.slice(0, size).join('')
  for (let start = size; start < parts.length; start += size)
    html += `<${tag} class="${className}">${parts.slice(start, start + size).join('')}</${tag}>`
  return html
}

/** Also where there are no sheets, as in a table, whose rows share their columns. */
export function childAt(place: Element, index: number, { size, className }: Sheets): Element | undefined {
  if (index < size || !place.children[size]?.classList.contains(className)) return place.children[index]
  return place.children[size + Math.floor(index / size) - 1]?.children[index % size]
}

/** The index is that behind the last child. */
export function addChild(place: Element, index: number, child: Element, { size, tag, className }: Sheets): void {
  if (index < size || place.localName === 'tbody') return place.append(child)
  if (index % size === 0) {
    const sheet = document.createElement(tag)
    sheet.className = className
    place.append(sheet)
  }
  place.lastElementChild!.append(child)
}

export function removeChild(place: Element, child: Element): void {
  const sheet = child.parentElement!
  child.remove()
  if (sheet !== place && !sheet.hasChildNodes()) sheet.remove()
}
