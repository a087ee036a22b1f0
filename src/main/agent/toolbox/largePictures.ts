/**
 * Tools of others answer with pictures of any size. One of tens of megabytes would hold up every request of its conversation
 * and each draw of its card, so it is made as small as those that an agent reads from a file.
 */
import type { ExtensionFactory } from '@mariozechner/pi-coding-agent'
import { createHeavyWork, type HeavyWork } from './heavyWork.ts'

interface Picture {
  type: 'image'
  data: string
  mimeType: string
}

/** Characters of base64. */
const LARGE = 1_500_000

/** For the tools of an agent, which has a thread for it. */
export function shrinkLargePictures(heavy: Pick<HeavyWork, 'run'>): ExtensionFactory {
  return (api) => {
    api.on('tool_result', async ({ content }, { signal }) =>
      content.some(isLarge) ? { content: await withSmallPictures(content, heavy, signal) } : undefined,
    )
  }
}

/** For whoever has no thread of their own: one that lives as long as the work. `entry`: the program in worker.ts. */
export async function shrinkPicturesAside<Part extends object>(content: Part[], entry: string, signal?: AbortSignal) {
  if (!content.some(isLarge)) return content
  const heavy = createHeavyWork(entry)
  try {
    return await withSmallPictures(content, heavy, signal)
  } finally {
    heavy.dispose()
  }
}

function withSmallPictures<Part extends object>(
  content: Part[],
  heavy: Pick<HeavyWork, 'run'>,
  signal?: AbortSignal,
): Promise<(Part | Picture | { type: 'text'; text: string })[]> {
  const shown = content.map(async (part) => {
    if (!isLarge(part)) return part
    const picture = { bytes: Buffer.from(part.data, 'base64'), mimeType: part.mimeType }
    const { bytes, mimeType } = await heavy.run('imageForModel', picture, signal)
    if (!bytes) return { type: 'text' as const, text: `[A picture (${mimeType}) that could not be decoded]` }
    return { type: 'image' as const, data: Buffer.from(bytes).toString('base64'), mimeType }
  })
  return Promise.all(shown)
}

function isLarge(part: object): part is Picture {
  return 'data' in part && 'type' in part && part.type === 'image' && `${part.data}`.length > LARGE
}
