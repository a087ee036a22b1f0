/** What the browser gives to screen readers, which isn't all that stands in the document. */
import type { Page } from 'playwright-core'

interface AccessNode {
  role: string
  name: string
  /** Of a region whose changes are said by themselves. */
  live?: string
  isFocused?: boolean
}

/** All that can be found in the page, from top to bottom. */
export async function readAccessTree(page: Page): Promise<AccessNode[]> {
  const session = await page.context().newCDPSession(page)
  const { nodes } = await session.send('Accessibility.getFullAXTree')
  await session.detach()
  const byId = new Map(nodes.map((node) => [node.nodeId, node]))
  const walk = (id: string): typeof nodes => {
    const node = byId.get(id)
    return node ? [node, ...(node.childIds ?? []).flatMap(walk)] : []
  }
  return walk(nodes[0]!.nodeId)
    .filter(({ ignored }) => !ignored)
    .map(({ role, name, properties }) => {
      const valueOf = (wanted: string) => properties?.find((property) => property.name === wanted)?.value.value
      return {
        role: String(role?.value),
        name: String(name?.value ?? ''),
        live: valueOf('live'),
        // The page itself has it, too.
        isFocused: role?.value !== 'RootWebArea' && valueOf('focused'),
      }
    })
}
