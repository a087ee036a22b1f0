/**
 * A long prompt takes minutes to read on a slow computer. llama.cpp tells how far it is, if asked; the user sees it in the
 * conversation that waits.
 */
import { labelled } from '../../../common/lib/codedTexts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { ChatToolActivities } from '../tools/activities.ts'

export type PromptProgressDeps = Pick<ChatToolActivities, 'trackChatToolActivity' | 'updateChatToolActivity'>

/** What it gets: 0 to 1, or nothing once the prompt has been read, or nobody waits for that any more. */
export type TellPromptProgress = (share: number | undefined) => void

export function createPromptProgress(
  { trackChatToolActivity, updateChatToolActivity }: PromptProgressDeps,
  conversationKey: string,
): TellPromptProgress {
  let shown: { id: string; end(): void } | undefined
  return (share) => {
    if (share === undefined) {
      shown?.end()
      shown = undefined
      return
    }
    // Most prompts are read in one go.
    if (share === 0 || share === 1) return
    const label = labelled('doing/read-prompt', { percent: Math.round(share * 100) })
    if (shown) return updateChatToolActivity(shown.id, label)
    const { promise, resolve } = Promise.withResolvers<void>()
    void trackChatToolActivity({ category: 'inference', conversationKey, ...label }, (id) => {
      shown = { id, end: resolve }
      return promise
    })
  }
}

/** How much the server has read of what is new to it in the prompt. Nothing when the event is about something else. */
export function readPromptProgress(event: unknown): number | undefined {
  const { total, cache, processed } = isRecord(event) && isRecord(event.prompt_progress) ? event.prompt_progress : {}
  if (typeof total !== 'number' || typeof cache !== 'number' || typeof processed !== 'number') return undefined
  return total > cache ? (processed - cache) / (total - cache) : 1
}
