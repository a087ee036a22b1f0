/**
 * Brings what the main process reports about itself to the window's own stores: its long-running steps, what waits in its
 * queue, the failures that no caller awaits, and writes that a store has to read again.
 */
import { deserializeAppError } from '../../../common/lib/appErrors.ts'
import type { AppError } from '../../../common/types/errors.ts'
import type { KernelActivity, KernelEvent, KernelPayloadOf, KernelSnapshot } from '../../../common/types/kernel.ts'
import { say } from '../../lib/codedTexts.ts'
import { connectKernelEventStream, type KernelEventStream } from '../../lib/kernel/kernelEventStream.ts'
import { useActivities } from '../activities.ts'
import { showQueueEvent } from '../chat/queueActivities.ts'
import { useTextInference } from '../chat/textInference.ts'
import { useErrors } from '../errors.ts'
import { usePermissionGrants } from '../settings/permissionGrants.ts'

let stream: KernelEventStream | null = null

/** Once for the life of the page; it doesn't wait for the snapshot, whose failure is reported as any other. */
export function startKernelLedgerProjection(): void {
  stream ??= connectKernelEventStream(applyEvent, installSnapshot)
}

export function stopKernelLedgerProjection(): void {
  stream?.dispose()
  stream = null
}

/**
 * Failures are in no snapshot: whoever misses the event never learns of them. So this starts as soon as there is somebody
 * to tell; what went wrong before the window existed comes then, and waits for the user's language.
 */
export function reportMainFailures(language: Promise<void>): void {
  hostApi.onKernelEvent((event) => {
    if (event.type !== 'error') return
    const { error } = event
    void language.then(() => useErrors().report(inUsersWords(deserializeAppError(error))))
  })
}

function installSnapshot({ state }: KernelSnapshot): void {
  state.activities.forEach(beginActivity)
  for (const { queued } of state.chatTurns) if (queued) showQueueEvent(queued)
  useTextInference().applyInferenceProfile(state.inferenceProfile)
}

function applyEvent(event: KernelEvent): void {
  if (event.type === 'activity') applyActivity(event)
  else if (event.type === 'queue-event') showQueueEvent(event)
  else if (event.type === 'stored' && event.kind === 'inference-profile') {
    useTextInference().applyInferenceProfile(event.inferenceProfile ?? null)
  } else if (event.type === 'stored' && event.kind === 'grants') void usePermissionGrants().refresh()
}

function applyActivity({ action, activity }: KernelPayloadOf<'activity'>): void {
  const { id, label, codedLabel, detail, progress, state } = activity
  if (action === 'begin') beginActivity(activity)
  else if (action === 'update') useActivities().update(id, { label: say(codedLabel, label), detail, progress })
  else useActivities().end(id, state === 'active' ? 'done' : state)
}

function beginActivity(activity: KernelActivity): void {
  const activities = useActivities()
  if (activities.activeItems.some(({ id }) => id === activity.id)) return
  activities.begin({ ...activity, label: say(activity.codedLabel, activity.label) })
}

function inUsersWords(error: AppError): AppError {
  return { ...error, userMessage: say(error.coded, error.userMessage) }
}
