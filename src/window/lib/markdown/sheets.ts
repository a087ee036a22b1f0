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

/** Rows stand in no other element: the further sheets of a table are tables below it. */
const NEXT_TABLE = '</tbody></table><table><tbody>'

/** The HTML of many parts, as they would stand there if they had come one by one. */
export function partsInSheets(parts: string[]): string {
  const { tag, className } = PARTS
  const [first = '', ...rest] = sheetsOf(parts)
  return first + rest.map((sheet) => `<${tag} class="${className}">${sheet}</${tag}>`).join('')
}

export function rowsInSheets(rows: string[]): string {
  return sheetsOf(rows).join(NEXT_TABLE)
}

function sheetsOf(parts: string[]): string[] {
  const count = Math.ceil(parts.length / PARTS.size)
  return Array.from({ length: count }, (_, at) => parts.slice(at * PARTS.size, (at + 1) * PARTS.size).join(''))
}

export function childAt(place: Element, index: number, sheets: Sheets): Element | undefined {
  return sheetAt(place, Math.floor(index / sheets.size), sheets)?.children[index % sheets.size]
}

/** The index is that behind the last child. */
export function addChild(place: Element, index: number, child: Element, sheets: Sheets): void {
  if (index >= sheets.size && index % sheets.size === 0) addSheet(place, sheets)
  sheetAt(place, Math.floor(index / sheets.size), sheets)!.append(child)
}

export function removeChild(place: Element, child: Element): void {
  const sheet = child.parentElement!
  child.remove()
  if (sheet !== place && !sheet.hasChildNodes()) (sheet.closest('table') ?? sheet).remove()
}

function sheetAt(place: Element, number: number, { size }: Sheets): Element | undefined {
  if (number === 0) return place
  return isInTable(place) ? tablesFrom(place)[number]?.tBodies[0] : place.children[size + number - 1]
}

function addSheet(place: Element, { tag, className }: Sheets): void {
  if (isInTable(place)) {
    const table = document.createElement('table')
    table.createTBody()
    place.closest('.wide')!.append(table)
  } else {
    const sheet = document.createElement(tag)
    sheet.className = className
    place.append(sheet)
  }
}

const isInTable = (place: Element) => place.localName === 'tbody'
const tablesFrom = (place: Element) => place.closest('.wide')!.children as HTMLCollectionOf<HTMLTableElement>

/**
 * Gives the tables of a long one the columns of the first. That one's are fixed as well: the browser would measure each cell
 * anew with every row.
 */
export function alignTables(block: Element): void {
  for (const { children } of block.matches('.wide') ? [block] : block.querySelectorAll('.wide')) {
    const tables = children as HTMLCollectionOf<HTMLTableElement>
    if (tables.length === 1 || tables[0]!.offsetWidth === 0) continue
    const columns = tables[0]!.querySelector('colgroup') ?? columnsOf(tables[0]!)
    for (let at = tables.length - 1; at >= 0 && !tables[at]!.querySelector('colgroup'); at -= 1) {
      tables[at]!.prepend(columns.cloneNode(true))
      tables[at]!.classList.add('aligned')
    }
  }
}

function columnsOf({ rows }: HTMLTableElement): Element {
  const columns = document.createElement('colgroup')
  for (const { offsetWidth } of rows[0]!.cells) {
    columns.append(Object.assign(document.createElement('col'), { width: offsetWidth }))
  }
  return columns
}
