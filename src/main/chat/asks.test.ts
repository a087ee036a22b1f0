/*
 * Checks that a conversation gives up its place at the model while the window works on a slow
 * recording. One conversation holds the queue, a second waits behind it, and the first then asks
 * for a transcript that stays open until the test resolves it.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createChatAsks } from './asks.ts'
import { createChatWorld } from './testWorld.ts'

test('while a long recording of a turn is written down, others who wait for the model go first', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { queue } = createChatWorld()
  const pause = { onUserWait() {}, onRequeued() {}, readyAgain: async () => {} }
  const submit = (runId: string) =>
    queue.submitTextRequest({ runId, conversationKey: runId, needsGpu: true, joinsTurnQueue: true, pause })
  await submit('interview')
  // Not awaited, since this request can't get its turn while the interview holds it.
  void submit('other')
  const written = Promise.withResolvers<unknown>()
  // Passes straight through, which leaves `withoutModel` as the part under test.
  const asks = { ...queue, whileRendererAnswers: <Result>(_: unknown, ask: () => Promise<Result>) => ask() }
  const askRenderer = createChatAsks({ ask: () => written.promise }, asks)
  const recording = { kind: 'speech-transcribe', url: 'zmbx-media://media/input/interview.mp3' } as const
  const transcript = askRenderer(recording, { conversationKey: 'interview' })
  vi.advanceTimersByTime(10_000)
  expect(queue.turnQueueHolder()).toBe('other')
  written.resolve({ text: 'Good evening' })
  expect(await transcript).toEqual({ text: 'Good evening' })
})
