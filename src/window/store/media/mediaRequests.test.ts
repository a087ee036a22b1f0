/*
 * Runs the model question bridge against a faked host under fake timers: one question that stays
 * open for a minute, then one that fails. The list of responses at the end checks order, ids and
 * pings together.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { freshWindow } from '../../testing/freshWindow.ts'
import { startMediaRequestBridge } from './mediaRequests.ts'

afterEach(() => void vi.useRealTimers())

test('answers under the id of the question, and says that it is still at it', async () => {
  vi.useFakeTimers()
  const host = freshWindow({
    'artifact:respond': () => undefined,
  })
  const check = Promise.withResolvers<never[]>()
  const missing = vi.fn(() => check.promise)
  startMediaRequestBridge(missing)
  // Were this second start to subscribe again, `missing` would be called twice and each response
  // would come double.
  startMediaRequestBridge(missing)
  const requiredModels = [{ type: 'vae', model: 'a/b/c' }]
  host.push('artifact:request', { kind: 'artifact-check-models', requiredModels, requestId: 'one' })
  // One ping goes out at once, then one at 30 and one at 60 seconds: three in all.
  await vi.advanceTimersByTimeAsync(60_000)
  check.resolve([])
  // Another minute after the answer: a ping that was still running would add two more entries.
  await vi.advanceTimersByTimeAsync(60_000)
  host.push('artifact:request', {
    kind: 'chat-check-models',
    serviceName: 'whisper-backend',
    llmModelName: 'm',
    needsVision: false,
    requestId: 'two',
  })
  await vi.advanceTimersByTimeAsync(0)
  expect(missing.mock.calls).toEqual([[requiredModels]])
  expect(host.callsOf('artifact:respond')).toEqual([
    [{ requestId: 'one', progress: true }],
    [{ requestId: 'one', progress: true }],
    [{ requestId: 'one', progress: true }],
    [{ requestId: 'one', result: { models: [] } }],
    [{ requestId: 'two', progress: true }],
    [{ requestId: 'two', error: 'No local chat backend runs as whisper-backend' }],
  ])
})
