/*
 * Follows what the main process tells until it arrives in the window's stores. A fake host first
 * gives a snapshot with one running activity and a loaded model, then emits events one by one.
 * Activities and errors are read from their stores, while the upper stores are replaced by
 * callbacks that record their calls.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { createAppError, serializeAppError } from '../../../common/lib/appErrors.ts'
import type { KernelActivity, KernelInferenceProfile } from '../../../common/types/kernel.ts'
import { useActivities } from '../../store/activities.ts'
import { useErrors } from '../../store/errors.ts'
import { connectUpperStores } from '../../store/upperStores.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { kernelSnapshot } from '../../testing/hostApi.ts'
import { reportMainFailures, startKernelLedgerProjection, stopKernelLedgerProjection } from './kernelLedger.ts'

afterEach(stopKernelLedgerProjection)

/**
 * The snapshot and the later events share this id, so they all concern one activity.
 */
const loading: KernelActivity = {
  id: 'load',
  category: 'backend',
  label: 'Loading',
  detail: 'model.gguf',
  scope: { kind: 'global' },
  state: 'active',
}
const profile: KernelInferenceProfile = { serviceName: 'llamacpp-backend', llmModelName: 'm', active: false }

test("the main process's steps, failures and loaded model reach the window's stores", async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const host = freshWindow({
    'kernel:getSnapshot': () => kernelSnapshot({ activities: [loading], inferenceProfile: profile }),
  })
  const profiles: unknown[] = []
  const refreshPermissionGrants = vi.fn(async () => {})
  connectUpperStores({ applyInferenceProfile: (loaded) => void profiles.push(loaded), refreshPermissionGrants })
  reportMainFailures()
  // Started twice on purpose: the counts at the end hold only if the second start adds no further
  // calls.
  startKernelLedgerProjection()
  startKernelLedgerProjection()
  // Lets the snapshot arrive first; from here on the expectations follow the events without
  // waiting.
  await flushPromises()

  // The snapshot already holds this activity, so its beginning must not add a second entry.
  host.emit({ type: 'activity', action: 'begin', activity: loading })
  // The undefined detail has to replace "model.gguf", not leave it standing.
  host.emit({ type: 'activity', action: 'update', activity: { ...loading, label: 'Still loading', detail: undefined } })
  // Copied into plain arrays now, since the end event empties the list before the comparison.
  const running = useActivities().activeItems.map(({ id, label, detail }) => [id, label, detail])
  host.emit({ type: 'activity', action: 'end', activity: { ...loading, state: 'done' } })
  expect([running, useActivities().activeItems]).toEqual([[['load', 'Still loading', undefined]], []])

  const failure = createAppError({ code: 'inference/turn-failed', surface: 'silent', userMessage: 'The turn failed' })
  host.emit({ type: 'error', error: serializeAppError(failure) })
  expect(useErrors().recentErrors.map(({ code }) => code)).toEqual(['inference/turn-failed'])

  host.emit({ type: 'stored', kind: 'inference-profile' })
  host.emit({ type: 'stored', kind: 'grants' })
  host.emit({ type: 'stored', kind: 'conversation', id: 'c1' })
  // The snapshot's profile comes first, then null. The single grants event causes one refresh, and
  // the conversation event adds to neither.
  expect([profiles, refreshPermissionGrants.mock.calls.length]).toEqual([[profile, null], 1])
})
