/**
 * The numbers of lists and headings. A document doesn't hold them: it says which list a paragraph belongs to, or its
 * style does, and whoever shows it counts. Contracts are quoted by them.
 */
import { elementsOf, find, valueOf, type XmlElement } from './xml.ts'

interface Level {
  start: number
  format: string | undefined
  /** What stands before the paragraph; "%1" is the number of the first level. */
  label: string
  /** Its paragraphs belong to this level without saying so. */
  style: string | undefined
}

interface List {
  levels: Level[]
  /** The latest number of each level. Lists of one definition go on counting where the other stopped. */
  counts: number[]
  /** The first number of a level that counts anew here. */
  restarts: Map<number, number>
}

/** Answers what stands before a paragraph. To be asked once for each paragraph, in their order. */
export type NumberParagraph = (properties: XmlElement | undefined) => string

export function createNumbering(
  numbering: XmlElement | undefined,
  styleSheet: XmlElement | undefined,
): NumberParagraph {
  const lists = readLists(find(numbering, 'numbering'))
  const styles = new Map<string | undefined, XmlElement>(
    elementsOf(find(styleSheet, 'styles')).map((style) => [style.attributes.styleId, style]),
  )

  /** The style that puts its paragraphs into a list: this one or what it is based on. */
  function findListStyle(id: string | undefined, depth = 0): XmlElement | undefined {
    const style = styles.get(id)
    if (!style || depth > 10 || find(style, 'pPr', 'numPr', 'numId')) return style
    return findListStyle(valueOf(style, 'basedOn'), depth + 1)
  }

  return (properties) => {
    const own = find(properties, 'numPr')
    const style = findListStyle(valueOf(properties, 'pStyle'))
    const ofStyle = find(style, 'pPr', 'numPr')
    const list = lists.get(valueOf(own, 'numId') ?? valueOf(ofStyle, 'numId'))
    if (!list) return ''
    const styleLevel = list.levels.findIndex((level) => level.style && level.style === style?.attributes.styleId)
    const level = valueOf(own, 'ilvl') ?? (styleLevel < 0 ? valueOf(ofStyle, 'ilvl') : styleLevel)
    return countOn(list, Number(level ?? 0))
  }
}

function readLists(numbering: XmlElement | undefined): Map<string | undefined, List> {
  const all = elementsOf(numbering)
  const definitions = all.filter(({ name }) => name === 'abstractNum')
  const counts = new Map(definitions.map((definition) => [definition, [] as number[]]))

  /** A definition may only name the style of the one that holds the levels. */
  function findDefinition(id: string | undefined): XmlElement | undefined {
    const definition = definitions.find(({ attributes }) => attributes.abstractNumId === id)
    const link = valueOf(definition, 'numStyleLink')
    return link ? definitions.find((other) => valueOf(other, 'styleLink') === link) : definition
  }

  const lists = all.flatMap((list): [string | undefined, List][] => {
    const definition = list.name === 'num' ? findDefinition(valueOf(list, 'abstractNumId')) : undefined
    if (!definition) return []
    const levels = readLevels(definition)
    const restarts = new Map<number, number>()
    for (const change of elementsOf(list).filter(({ name }) => name === 'lvlOverride')) {
      const start = valueOf(change, 'startOverride')
      if (start !== undefined) restarts.set(Number(change.attributes.ilvl), Number(start))
      Object.assign(levels, readLevels(change))
    }
    return [[list.attributes.numId, { levels, counts: counts.get(definition)!, restarts }]]
  })
  return new Map(lists)
}

function readLevels(parent: XmlElement): Level[] {
  const levels: Level[] = []
  for (const element of elementsOf(parent).filter(({ name }) => name === 'lvl')) {
    levels[Number(element.attributes.ilvl)] = {
      start: Number(valueOf(element, 'start') ?? 1),
      format: valueOf(element, 'numFmt'),
      label: valueOf(element, 'lvlText') ?? '',
      style: valueOf(element, 'pStyle'),
    }
  }
  return levels
}

function countOn({ levels, counts, restarts }: List, level: number): string {
  const { format, label } = levels[level] ?? {}
  if (format === undefined || label === undefined) return ''
  const restart = restarts.get(level)
  restarts.delete(level)
  counts[level] = restart ?? (counts[level] === undefined ? levels[level]!.start : counts[level] + 1)
  // What is below begins anew.
  counts.length = level + 1
  if (format === 'bullet') return '•'
  return label.replace(/%(\d)/g, (_, place: string) => {
    const at = Number(place) - 1
    return formatNumber(counts[at] ?? levels[at]?.start ?? 1, levels[at]?.format)
  })
}

const romans = Object.entries({
  m: 1000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1,
})

function formatNumber(value: number, format: string | undefined): string {
  switch (format) {
    case 'none':
      return ''
    case 'lowerLetter':
      return String.fromCharCode(97 + ((value - 1) % 26)).repeat(Math.ceil(value / 26))
    case 'upperLetter':
      return formatNumber(value, 'lowerLetter').toUpperCase()
    case 'lowerRoman': {
      let rest = value
      return romans
        .map(([letters, worth]) => {
          const count = Math.floor(rest / worth)
          rest -= count * worth
          return letters.repeat(count)
        })
        .join('')
    }
    case 'upperRoman':
      return formatNumber(value, 'lowerRoman').toUpperCase()
    case 'decimalZero':
      return String(value).padStart(2, '0')
    default:
      return String(value)
  }
}
