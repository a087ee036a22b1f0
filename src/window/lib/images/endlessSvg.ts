/**
 * A drawing may use its own parts again, those that use others as well: a dozen lines then ask for more shapes than can ever
 * be drawn, and the window would wait for them.
 */
const MOST_PARTS = 1_000_000
const XLINK = 'http://www.w3.org/1999/xlink'

export function isEndlessSvg(text: string): boolean {
  const drawing = new DOMParser().parseFromString(text, 'image/svg+xml')
  const counted = new Map<Element, number>()

  function partsOf(element: Element): number {
    const known = counted.get(element)
    if (known !== undefined) return known
    // A part that uses itself is left out by the browser.
    counted.set(element, 0)
    let parts = 1
    for (const child of element.children) parts += partsOf(child)
    const used = element.localName === 'use' && (element.getAttribute('href') ?? element.getAttributeNS(XLINK, 'href'))
    const target = used && drawing.getElementById(used.replace(/^.*#/, ''))
    if (target) parts += partsOf(target)
    counted.set(element, parts)
    return parts
  }

  return partsOf(drawing.documentElement) > MOST_PARTS
}
