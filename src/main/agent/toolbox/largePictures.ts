/**
 * Tools of others answer with pictures of any size. One of tens of megabytes would hold up every request of its session
 * and each draw of its card, so it is made as small as those that an agent reads from a file.
 */
import type { ExtensionFactory } from '@mariozechner/pi-coding-agent'
import type { HeavyWork } from './heavyWork.ts'

/** Characters of base64. */
const LARGE = 1_500_000

export function shrinkLargePictures(heavy: Pick<HeavyWork, 'run'>): ExtensionFactory {
  return (api) => {
    api.on('tool_result', async ({ content }, { signal }) => {
      const isLarge = (part: (typeof content)[number]) => part.type === 'image' && part.data.length > LARGE
      if (!content.some(isLarge)) return undefined
      const shown = content.map(async (part) => {
        if (part.type !== 'image' || !isLarge(part)) return part
        const picture = { bytes: Buffer.from(part.data, 'base64'), mimeType: part.mimeType }
        const { bytes, mimeType } = await heavy.run('imageForModel', picture, signal)
        if (!bytes) return { type: 'text' as const, text: `[A picture (${mimeType}) that could not be decoded]` }
        return { type: 'image' as const, data: Buffer.from(bytes).toString('base64'), mimeType }
      })
      return { content: await Promise.all(shown) }
    })
  }
}
