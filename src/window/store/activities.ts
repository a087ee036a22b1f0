/**
 * What the application is busy with, one entry for each ongoing phase, so that a status line can name it. The window's
 * own work and the main process's meet here.
 */
import { defineStore } from 'pinia'
import { ref } from 'vue'
import type { ActivityCategory, ActivityState, KernelActivity } from '../../common/types/kernel.ts'

const KEPT = 50

interface Activity extends KernelActivity {
  /** Milliseconds since 1970. */
  startedAt: number
  updatedAt: number
}

export type ActivityInput = Omit<KernelActivity, 'id' | 'state'> & { id?: string }
export type ActivityPatch = Partial<Pick<Activity, 'label' | 'detail' | 'progress'>>
type ActivityEnd = Exclude<ActivityState, 'active'>

export const useActivities = defineStore('activities', () => {
  /** In the order in which they began. */
  const activeItems = ref<Activity[]>([])
  /** Newest first. */
  const finishedItems = ref<Activity[]>([])

  function begin(input: ActivityInput): string {
    const id = input.id ?? crypto.randomUUID()
    const now = Date.now()
    activeItems.value.push({ ...input, id, state: 'active', startedAt: now, updatedAt: now })
    return id
  }

  /** A field that is given without a value clears the old one. */
  function update(id: string, patch: ActivityPatch): void {
    const activity = activeItems.value.find((item) => item.id === id)
    if (activity) Object.assign(activity, patch, { updatedAt: Date.now() })
  }

  function end(id: string, state: ActivityEnd = 'done'): void {
    endScope((activity) => activity.id === id, state)
  }

  async function track<Result>(input: ActivityInput, work: () => Result | Promise<Result>): Promise<Result> {
    const id = begin(input)
    try {
      const result = await work()
      end(id)
      return result
    } catch (failure) {
      end(id, 'failed')
      throw failure
    }
  }

  function endScope(test: (activity: Activity) => boolean, state: ActivityEnd = 'cancelled'): void {
    const ending = activeItems.value.filter(test)
    if (ending.length === 0) return
    const updatedAt = Date.now()
    activeItems.value = activeItems.value.filter((activity) => !ending.includes(activity))
    const ended = ending.map((activity) => ({ ...activity, state, updatedAt })).toReversed()
    finishedItems.value = [...ended, ...finishedItems.value].slice(0, KEPT)
  }

  /** The one to show for a conversation's turn; else a chat model that is being loaded again. */
  function chatActivity(conversationKey: string, excluded: ActivityCategory[] = []): Activity | null {
    const isReload = ({ scope, category }: Activity) => scope.kind === 'global' && category === 'backend'
    return (
      ownActivity(conversationKey, excluded) ??
      newest(activeItems.value.filter((activity) => isReload(activity) && !excluded.includes(activity.category)))
    )
  }

  function ownActivity(conversationKey: string, excluded: ActivityCategory[] = []): Activity | null {
    const own = activeItems.value.filter(
      (activity) => !excluded.includes(activity.category) && belongsTo(activity, conversationKey),
    )
    // Nothing else goes on meanwhile, whatever began later.
    return own.find(({ codedLabel }) => codedLabel?.code === 'doing/wait-for-provider') ?? newest(own)
  }

  function belongsTo(activity: Activity, conversationKey: string): boolean {
    const seen = new Set<string>()
    for (let at: Activity | undefined = activity; at && !seen.has(at.id); at = parentOf(at)) {
      if (at.scope.kind === 'chat' && at.scope.conversationKey === conversationKey) return true
      seen.add(at.id)
    }
    return false
  }

  function parentOf({ parentId }: Activity): Activity | undefined {
    return activeItems.value.find(({ id }) => id === parentId)
  }

  return { activeItems, finishedItems, begin, update, end, track, endScope, chatActivity, ownActivity }
})

/** The newest activity; of two that began together the later in the list. */
function newest(activities: Activity[]): Activity | null {
  return activities.reduce<Activity | null>(
    (best, item) => (best && best.startedAt > item.startedAt ? best : item),
    null,
  )
}
