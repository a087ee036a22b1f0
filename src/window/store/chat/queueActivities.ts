/**
 * Says what waits and for what. A chat turn without its place in the Turn Queue gets a line of its own in its conversation;
 * a tool that makes media has a line already, which speaks of the queue until the tool's run starts.
 */
import type { KernelQueueEvent } from '../../../common/types/kernel.ts'
import type { TurnWork } from '../../../common/types/lifecycle.ts'
import { t, type MessageKey } from '../../lib/texts.ts'
import { useActivities } from '../activities.ts'
import { useI18N } from '../i18n.ts'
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
  /** The conversation whose turn has the place. */
  behind?: string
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
export function turnQueuedLabel(position: number, holder: TurnWork | undefined): string {
  const key = holder ? WAITING_FOR[holder] : 'COM_ACTIVITY_TURN_QUEUED'
  return t(key, { position: queueOrdinal(position, useI18N().langName) })
}

async function nameChatAhead(runKey: string, position: number, key: string): Promise<void> {
  const { labelBehindChat } = await import('./history/chatAhead.ts')
  const label = labelBehindChat(position, key)
  const turn = waitingTurns.get(runKey)
  if (!label || turn?.behind !== key) return
  turn.label = label
  useActivities().update(turn.activityId, { label })
}

/** The position tells, not the action: every event of a member that waits carries one. */
function showWaitingTurn({ runKey, work, conversationKey, position, holder, holderKey }: KernelQueueEvent): void {
  if (work !== 'chat' || conversationKey === undefined) return
  const activities = useActivities()
  const known = waitingTurns.get(runKey)
  if (position === undefined) {
    if (known !== undefined) activities.end(known.activityId)
    waitingTurns.delete(runKey)
    return
  }
  const label = turnQueuedLabel(position, holder)
  const activityId =
    known?.activityId ?? activities.begin({ category: 'backend', label, scope: { kind: 'chat', conversationKey } })
  if (known !== undefined) activities.update(activityId, { label })
  waitingTurns.set(runKey, { conversationKey, activityId, label, behind: holderKey })
  if ((holder === 'chat' || holder === 'agent') && holderKey) void nameChatAhead(runKey, position, holderKey)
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
