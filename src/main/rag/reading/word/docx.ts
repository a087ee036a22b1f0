/** Text of .docx documents as their readers see it, with list numbers, formulas, boxes, notes and letterheads. */
import { hex } from 'dingbat-to-unicode'
import { unzipSync } from 'fflate'
import { writeFormulaPart } from './formulas.ts'
import { createNumbering, type NumberParagraph } from './numbering.ts'
import { elementsOf, find, parseXml, type XmlElement } from './xml.ts'

/** Some programs number all of them: "document2.xml". */
const PART = /^word\/(document|styles|numbering|footnotes|endnotes|header|footer)\d*\.xml$/

/** A longer table row is a layout rather than a row of values: its cells are read one after another. */
const LONGEST_ROW = 400

/** What is deleted, only describes its element, or repeats it for older programs. */
const unseen = new Set(['del', 'moveFrom', 'Fallback', 'rt', 'pPr', 'rPr', 'sectPr'])

const signs: Record<string, string> = { tab: '\t', ptab: '\t', br: '\n', cr: '\n', noBreakHyphen: '-' }

export function readDocx(bytes: Uint8Array): string {
  const files = Object.entries(unzipSync(bytes, { filter: ({ name }) => PART.test(name) }))
  const parts = Map.groupBy(
    files.map(([path, content]) => ({ kind: PART.exec(path)?.[1], ...parseXml(new TextDecoder().decode(content)) })),
    ({ kind }) => kind,
  )
  const part = (kind: string) => parts.get(kind)?.[0]
  const body = find(part('document'), 'document', 'body')
  if (!body) throw new Error('No document inside')
  const notes = ['footnote', 'endnote'].flatMap((kind) =>
    elementsOf(find(part(`${kind}s`), `${kind}s`)).map((note) => [`${kind} ${note.attributes.id}`, note] as const),
  )
  const reader = new TextReader(createNumbering(part('numbering'), part('styles')), new Map(notes))
  // Each kind of page has its own, often with the same words.
  const edges = (kind: string) => new Set(parts.get(kind)?.map((edge) => reader.readBlocks(edge).join('\n')))
  return [...edges('header'), ...reader.readBlocks(body), ...edges('footer')].filter(Boolean).join('\n\n')
}

class TextReader {
  readonly #numberParagraph: NumberParagraph
  readonly #notes: Map<string, XmlElement>
  /** What marks each note in the text, by the note's key. A note may name others, and a damaged file even itself. */
  readonly #marks = new Map<string, string>()
  /** The boxes and notes of the present paragraph, which follow it. */
  #beside: string[] = []

  constructor(numberParagraph: NumberParagraph, notes: Map<string, XmlElement>) {
    this.#numberParagraph = numberParagraph
    this.#notes = notes
  }

  /** Paragraphs and tables. */
  readBlocks(parent: XmlElement): string[] {
    return elementsOf(parent).flatMap((element) => {
      if (unseen.has(element.name)) return []
      if (element.name === 'p') return this.#readParagraph(element)
      if (element.name === 'tbl') return this.#readRows(element).join('\n') || []
      return this.readBlocks(element)
    })
  }

  #readParagraph(paragraph: XmlElement): string[] {
    const outer = this.#beside
    this.#beside = []
    const number = this.#numberParagraph(find(paragraph, 'pPr'))
    const text = this.#readText(paragraph)
    const blocks = [number && text.trim() ? `${number} ${text}` : text, ...this.#beside]
    this.#beside = outer
    return blocks.filter((block) => block.trim())
  }

  #readRows(table: XmlElement): string[] {
    return elementsOf(table).flatMap((element) => {
      if (element.name !== 'tr') return unseen.has(element.name) ? [] : this.#readRows(element)
      if (find(element, 'trPr', 'del')) return []
      const cells = this.#readCells(element)
      const row = cells.map((blocks) => blocks.join(' ')).join('\t')
      return row.length <= LONGEST_ROW ? row : cells.flat().join('\n')
    })
  }

  #readCells(row: XmlElement): string[][] {
    return elementsOf(row).flatMap((element) =>
      element.name === 'tc' ? [this.readBlocks(element)] : this.#readCells(element),
    )
  }

  #readText(element: XmlElement): string {
    const { name, attributes } = element
    if (unseen.has(name) || (name === 'r' && isOn(find(element, 'rPr', 'vanish')))) return ''
    switch (name) {
      case 't':
        return element.children.join('')
      case 'sym':
        return hex(attributes.font ?? '', (attributes.char ?? '').replace(/^F0/i, ''))?.string ?? ''
      case 'checkBox':
        return isOn(find(element, 'checked') ?? find(element, 'default')) ? '☒' : '☐'
      case 'txbxContent':
        this.#beside.push(this.readBlocks(element).join('\n'))
        return ''
      case 'footnoteReference':
      case 'endnoteReference':
        return this.#readNote(`${name.replace('Reference', '')} ${attributes.id}`)
    }
    const inner = elementsOf(element)
      .map((child) => this.#readText(child))
      .join('')
    return writeFormulaPart(element, inner) ?? (signs[name] ?? '') + inner
  }

  #readNote(key: string): string {
    const note = this.#notes.get(key)
    if (!note) return ''
    const known = this.#marks.get(key)
    if (known) return known
    const mark = `[${this.#marks.size + 1}]`
    this.#marks.set(key, mark)
    this.#beside.push(`${mark} ${this.readBlocks(note).join('\n').trim()}`)
    return mark
  }
}

/** To be there is enough. */
function isOn(setting: XmlElement | undefined): boolean {
  return setting !== undefined && !/^(0|false|off)$/.test(setting.attributes.val ?? '')
}
