/** Formulas in one line: what Word draws by the place of its parts is written with signs here. */
import { valueOf, type XmlElement } from './xml.ts'

/** Nothing for an element that only holds others. `inner` is the text inside. */
export function writeFormulaPart(element: XmlElement, inner: string): string | undefined {
  switch (element.name) {
    case 'num':
      return `${bracketed(inner)}/`
    case 'den':
      return bracketed(inner)
    case 'sup':
      return inner && `^${bracketed(inner)}`
    case 'sub':
      return inner && `_${bracketed(inner)}`
    case 'rad':
      return `√${bracketed(inner)}`
    case 'nary':
      return (valueOf(element, 'naryPr', 'chr') ?? '∫') + inner
    case 'd':
      return (valueOf(element, 'dPr', 'begChr') ?? '(') + inner + (valueOf(element, 'dPr', 'endChr') ?? ')')
    default:
      return undefined
  }
}

function bracketed(text: string): string {
  return text.length > 1 ? `(${text})` : text
}
