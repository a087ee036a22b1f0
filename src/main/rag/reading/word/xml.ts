/** XML as a tree. Names go without their prefixes, which are up to the program that wrote the file. */
import { SaxesParser } from 'saxes'

export interface XmlElement {
  name: string
  attributes: Record<string, string>
  children: (XmlElement | string)[]
}

export function parseXml(xml: string): XmlElement {
  const root: XmlElement = { name: '', attributes: {}, children: [] }
  const open = [root]
  const parser = new SaxesParser()
  parser.on('opentag', ({ name, attributes }) => {
    const element: XmlElement = { name: localName(name), attributes: {}, children: [] }
    for (const [key, value] of Object.entries(attributes)) element.attributes[localName(key)] = value
    open.at(-1)!.children.push(element)
    open.push(element)
  })
  parser.on('closetag', () => void open.pop())
  parser.on('text', (text) => void open.at(-1)!.children.push(text))
  parser.on('error', (error) => {
    throw error
  })
  parser.write(xml).close()
  return root
}

export function elementsOf(element: XmlElement | undefined): XmlElement[] {
  return element?.children.filter((child) => typeof child === 'object') ?? []
}

/** Follows the names down to an element. */
export function find(element: XmlElement | undefined, ...names: string[]): XmlElement | undefined {
  return names.reduce((parent, name) => elementsOf(parent).find((child) => child.name === name), element)
}

/** Most of Word's settings are empty elements with a value. */
export function valueOf(element: XmlElement | undefined, ...names: string[]): string | undefined {
  return find(element, ...names)?.attributes.val
}

function localName(name: string): string {
  return name.slice(name.indexOf(':') + 1)
}
