/*
 * Plays the main process through a fake host and watches its news arrive in the window's stores. A
 * snapshot gives the state at the start, and events then change it: steps go to the activities,
 * failures to the error store, and notices of stored data reach the inference profile and the
 * permission grants. The second test follows coded messages, which are put into the window's
 * language on their way in.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { createAppError, serializeAppError } from '../../../common/lib/appErrors.ts'
import { labelled, told } from '../../../common/lib/codedTexts.ts'
import type { KernelActivity, KernelInferenceProfile } from '../../../common/types/kernel.ts'
import { showLanguage } from '../../lib/texts.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { kernelSnapshot } from '../../testing/hostApi.ts'
import { pretend } from '../../testing/standIns.ts'
import { useActivities } from '../activities.ts'
import { useTextInference } from '../chat/textInference.ts'
import { useErrors } from '../errors.ts'
import { usePermissionGrants } from '../settings/permissionGrants.ts'
import { reportMainFailures, startKernelLedgerProjection, stopKernelLedgerProjection } from './kernelLedger.ts'

// The projection runs outside any one test, so it is stopped here before the next starts its own.
afterEach(stopKernelLedgerProjection)

/**
 * Arrives twice in the first test, in the snapshot and as a begin event, under the same id.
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
  // The two neighbouring stores are replaced by recorders, so the test sees what they are told
  // without running their own work.
  const profiles: unknown[] = []
  const refreshPermissionGrants = vi.fn(async () => {})
  pretend(useTextInference(), { applyInferenceProfile: (loaded) => void profiles.push(loaded) })
  pretend(usePermissionGrants(), { refresh: refreshPermissionGrants })
  reportMainFailures(Promise.resolve())
  startKernelLedgerProjection()
  // Starting twice on purpose: a second start must not make news count double.
  startKernelLedgerProjection()
  await flushPromises()

  // Already known from the snapshot, so it must not add a second item.
  host.emit({ type: 'activity', action: 'begin', activity: loading })
  // The explicit undefined has to clear the old detail, not leave "model.gguf" standing.
  host.emit({ type: 'activity', action: 'update', activity: { ...loading, label: 'Still loading', detail: undefined } })
  // Copied to plain arrays now, because the end event below removes the item.
  const running = useActivities().activeItems.map(({ id, label, detail }) => [id, label, detail])
  host.emit({ type: 'activity', action: 'end', activity: { ...loading, state: 'done' } })
  expect([running, useActivities().activeItems]).toEqual([[['load', 'Still loading', undefined]], []])

  const failure = createAppError({ code: 'inference/turn-failed', surface: 'silent', userMessage: 'The turn failed' })
  // Sent in its serialized form, and found in the error store with its code intact.
  host.emit({ type: 'error', error: serializeAppError(failure) })
  await flushPromises()
  expect(useErrors().recentErrors.map(({ code }) => code)).toEqual(['inference/turn-failed'])

  host.emit({ type: 'stored', kind: 'inference-profile' })
  host.emit({ type: 'stored', kind: 'grants' })
  host.emit({ type: 'stored', kind: 'conversation', id: 'c1' })
  // Over the whole run the profile is applied twice and the grants are refreshed once, even with
  // two starts and a notice about a conversation.
  expect([profiles, refreshPermissionGrants.mock.calls.length]).toEqual([[profile, null], 1])
})

test("what the main process says about a question is told in the user's language", async () => {
  // The first two carry a code, one of them with a model name to fill in. The third is a bare
  // label and has to come through unchanged.
  const labels = [
    labelled('doing/load-model', { model: 'maker/small.gguf' }),
    labelled('doing/screenshot'),
    { label: 'Something else' },
  ]
  // The label doubles as the id to keep the three apart, since activities are matched by id.
  const activities = labels.map((label) => ({ ...loading, id: label.label, ...label }))
  const host = freshWindow({ 'kernel:getSnapshot': () => kernelSnapshot({ activities }) })
  // Set before the projection starts, as the labels are translated when they arrive.
  showLanguage({
    CHAT_LOADING_MODEL: '{model} wird geladen',
    CHAT_SCREENSHOT_RUNNING: 'Aufnahme',
    RAG_SEARCH_FAILED: 'Ohne Dokumente. {reason}',
  })
  startKernelLedgerProjection()
  reportMainFailures(Promise.resolve())
  await flushPromises()
  const failure = createAppError({
    code: 'inference/documents-not-searched',
    surface: 'silent',
    ...told('documents/not-searched', { reason: 'No memory' }),
  })
  host.emit({ type: 'error', error: serializeAppError(failure) })
  await flushPromises()
  // Back to English, which also keeps the German table from leaking into later tests. The German
  // texts expected below show that what was already received is not translated again.
  showLanguage(null)
  expect([...useActivities().activeItems.map(({ label }) => label), useErrors().lastError?.userMessage]).toEqual([
    'maker/small.gguf wird geladen',
    'Aufnahme',
    'Something else',
    'Ohne Dokumente. No memory',
  ])
})
