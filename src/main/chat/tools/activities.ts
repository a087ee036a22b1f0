/** What a running tool shows in the status line of its conversation. */
import { randomUUID } from 'node:crypto'
import type { SaidLabel } from '../../../common/lib/codedTexts.ts'
import type { ActivityCategory, KernelActivity } from '../../../common/types/kernel.ts'

interface ChatToolActivity extends SaidLabel {
  category: ActivityCategory
  detail?: string
  conversationKey?: string
}

export type ChatToolActivities = ReturnType<typeof createChatToolActivities>

type EmitActivity = (action: 'begin' | 'update' | 'end', activity: KernelActivity & SaidLabel) => void

export function createChatToolActivities(emitActivity: EmitActivity) {
  // Holds each activity as last shown, from begin to end. The end event is built from it, so it
  // carries the newest label and not the first one.
  const running = new Map<string, KernelActivity & SaidLabel>()

  /** Shows the activity for as long as the work lasts; its result or error passes on. */
  async function trackChatToolActivity<Result>(
    { conversationKey, ...shown }: ChatToolActivity,
    work: (activityId: string) => Promise<Result>,
  ): Promise<Result> {
    const id = randomUUID()
    // The key was taken out of the shown fields above and travels only inside the scope.
    const scope =
      conversationKey === undefined ? { kind: 'global' as const } : { kind: 'chat' as const, conversationKey }
    running.set(id, { id, ...shown, scope, state: 'active' })
    emitActivity('begin', running.get(id)!)
    // Failure is assumed until the work has returned, so a throw needs no catch of its own to be
    // reported.
    let state: 'done' | 'failed' = 'failed'
    try {
      const result = await work(id)
      state = 'done'
      return result
    } finally {
      // Must come before the delete, which removes the entry that is read here.
      emitActivity('end', { ...running.get(id)!, state })
      running.delete(id)
    }
  }

  function updateChatToolActivity(activityId: string, label: SaidLabel) {
    const activity = running.get(activityId)
    // An update that comes after the end is dropped, so an ended activity doesn't reappear.
    if (!activity) return
    // A new object instead of a changed one, so events already emitted keep their old label.
    running.set(activityId, { ...activity, ...label })
    emitActivity('update', running.get(activityId)!)
  }

  return { trackChatToolActivity, updateChatToolActivity }
}
