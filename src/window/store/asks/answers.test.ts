import { afterEach, expect, test, vi } from 'vitest'
import { failure } from '../../../common/lib/codedTexts.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import { standIn } from '../../testing/standIns.ts'
import { startAnswers } from './answers.ts'

// Only the first test fakes the clock; the `expect.poll` calls of the others need real time to
// pass.
afterEach(() => void vi.useRealTimers())

test('a question that comes twice is answered once, and its asker hears that it isn’t forgotten', async () => {
  vi.useFakeTimers()
  const host = freshWindow({ 'artifact:respond': () => undefined })
  // Keeps the model check pending until the test resolves it, so that time can pass while the
  // question is open.
  const check = Promise.withResolvers<never[]>()
  const missing = vi.fn(() => check.promise)
  standIn({ mediaModels: { getMissingComfyuiBackendModels: missing } })
  startAnswers()
  const requiredModels = [{ type: 'vae', model: 'a/b/c' }]
  const question = { kind: 'artifact-check-models' as const, requiredModels, requestId: 'one' }
  host.push('artifact:request', question)
  host.push('artifact:request', question)
  // The check is still open during this minute, which is where the two progress replies expected
  // below come from. The minute after `resolve` must add none.
  await vi.advanceTimersByTimeAsync(60_000)
  check.resolve([])
  await vi.advanceTimersByTimeAsync(60_000)
  // Comes after the result has gone out: it is confirmed as heard, but starts no second check and
  // sends no second result.
  host.push('artifact:request', question)
  host.push('artifact:request', {
    kind: 'chat-check-models',
    serviceName: 'whisper-backend',
    llmModelName: 'm',
    needsVision: false,
    requestId: 'two',
  })
  await vi.advanceTimersByTimeAsync(0)
  // Three pushes of question `one`, a single check.
  expect(missing.mock.calls).toEqual([[requiredModels]])
  expect(host.callsOf('questions:heard')).toEqual([['one'], ['one'], ['one'], ['two']])
  expect(host.callsOf('artifact:respond')).toEqual([
    [{ requestId: 'one', progress: true }],
    [{ requestId: 'one', progress: true }],
    [{ requestId: 'one', result: { models: [] } }],
    [{ requestId: 'two', error: 'No local chat backend runs as whisper-backend' }],
  ])
})

test('why a question can’t be answered goes along in words for the user', async () => {
  const host = freshWindow({ 'artifact:respond': () => undefined })
  const unreachable = failure('server/unreachable', { server: 'Hugging Face', reason: 'timed out' })
  standIn({ mediaModels: { getMissingComfyuiBackendModels: () => Promise.reject(unreachable) } })
  startAnswers()
  host.push('artifact:request', { kind: 'artifact-check-models', requiredModels: [], requestId: 'one' })
  // `coded` travels beside the plain message, so the receiver can still word the reason for the
  // user.
  const { message: error, coded } = unreachable
  await expect.poll(() => host.callsOf('artifact:respond')).toEqual([[{ requestId: 'one', error, coded }]])
})

test('a tool of an agent waits for the part that runs it', async () => {
  const host = freshWindow({ 'agentMode:toolResult': () => undefined })
  startAnswers()
  const call = { requestId: 'r', sessionId: 's', toolCallId: 'c', toolName: 'offerGameAgent', input: {} }
  const { parts } = await import('../../parts/parts.ts')
  // Stands in for loading the agents part; its `start` hands over the `agentMode` store whose
  // `answerTool` gives the reply.
  vi.spyOn(parts.agents, 'load').mockResolvedValue({
    english: {} as never,
    part: { start: () => ({ agentMode: { answerTool: async () => ({ accepted: true }) } as never }) },
  })
  host.push('agentMode:executeTool', call)
  // Id and result are separate arguments here, unlike the single object of the other replies.
  await expect.poll(() => host.callsOf('agentMode:toolResult')).toEqual([['r', { accepted: true }]])
})
