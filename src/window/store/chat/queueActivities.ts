/**
 * Says what waits and for what. A chat turn without its place in the Turn Queue gets a line of its own in its conversation;
 * a tool that makes media has a line already, which speaks of the queue until the tool's run starts.
 */
import type { KernelQueueEvent } from '../../../common/types/kernel.ts'
import type { TurnWork } from '../../../common/types/lifecycle.ts'
import { t, type MessageKey } from '../../lib/texts.ts'
import { useActivities } from '../activities.ts'
import { useI18N } from '../i18n.ts'
import { useConversations } from './conversations.ts'
import { conversationTitle } from './history/entries.ts'
import { queueOrdinal } from './history/labels.ts'

const WAITING_FOR: Record<TurnWork, MessageKey> = {
  agent: 'COM_ACTIVITY_TURN_QUEUED_FOR_AGENT',
  chat: 'COM_ACTIVITY_TURN_QUEUED_FOR_CHAT',
  summary: 'COM_ACTIVITY_TURN_QUEUED_FOR_SUMMARY',
  generation: 'COM_ACTIVITY_TURN_QUEUED_FOR_GENERATION',
}

interface WaitingTurn {
  conversationKey: string
  activityId: string
  label: string
}

/** By their keys in the queue. */
const waitingTurns = new Map<string, WaitingTurn>()
/** By the run that waits: its tool's activity, and what that said before. */
const parkedRuns = new Map<string, { activityId: string; label: string }>()

export function showQueueEvent(event: KernelQueueEvent): void {
  if (event.kind === 'text') showWaitingTurn(event)
  else showParkedRun(event)
}

/** `holder`: what the member does that has the place. */
export function turnQueuedLabel(
  place: number,
  { holder, holderKey }: Pick<KernelQueueEvent, 'holder' | 'holderKey'>,
): string {
  const position = queueOrdinal(place, useI18N().langName)
  const chat = holder === 'chat' && holderKey ? titleOfChat(holderKey) : undefined
  if (chat) return t('COM_ACTIVITY_TURN_QUEUED_FOR_THIS_CHAT', { position, chat })
  return t(holder ? WAITING_FOR[holder] : 'COM_ACTIVITY_TURN_QUEUED', { position })
}

/** Nothing for those of the phone: who sits here need not be who writes there. */
function titleOfChat(key: string): string | undefined {
  const { conversationList, getThreadMeta } = useConversations()
  const messages = conversationList[key]
  return messages?.length && getThreadMeta(key)?.kind !== 'homeAgent' ? conversationTitle(messages) : undefined
}

/** The position tells, not the action: every event of a member that waits carries one. */
function showWaitingTurn({ runKey, work, conversationKey, position, ...event }: KernelQueueEvent): void {
  if (work !== 'chat' || conversationKey === undefined) return
  const activities = useActivities()
  const known = waitingTurns.get(runKey)
  if (position === undefined) {
    if (known !== undefined) activities.end(known.activityId)
    waitingTurns.delete(runKey)
    return
  }
  const label = turnQueuedLabel(position, event)
  const activityId =
    known?.activityId ?? activities.begin({ category: 'backend', label, scope: { kind: 'chat', conversationKey } })
  if (known !== undefined) activities.update(activityId, { label })
  waitingTurns.set(runKey, { conversationKey, activityId, label })
}

/** What the conversation's turn waits for, in words; nothing when it doesn't. */
export function queuedLabelOf(key: string): string | undefined {
  return waitingTurns.values().find(({ conversationKey }) => conversationKey === key)?.label
}

function showParkedRun({ runKey, action, activityId, queueDepth }: KernelQueueEvent): void {
  if (activityId === undefined) return
  const activities = useActivities()
  if (action === 'enqueued') {
    const activity = activities.activeItems.find(({ id }) => id === activityId)
    if (!activity) return
    if (!parkedRuns.has(runKey)) parkedRuns.set(runKey, { activityId, label: activity.label })
    // The run that executes now comes before those that wait.
    activities.update(activityId, { label: t('COM_ACTIVITY_QUEUED_BEHIND', { count: queueDepth + 1 }) })
  } else if (action === 'started' || action === 'finished') {
    const parked = parkedRuns.get(runKey)
    parkedRuns.delete(runKey)
    if (parked) activities.update(parked.activityId, { label: parked.label })
  }
}
