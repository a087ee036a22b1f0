/*
 * Checks that a chat thread draws a flood of chunks in few steps without losing any. A ready-made
 * stream plays the transport, and a watcher on the newest message counts the drawings.
 */
import { expect, test } from 'vitest'
import { watch } from 'vue'
import type { ZmbxUiMessageChunk } from '../../../../common/types/message.ts'
import { createChatThread } from './chatThread.ts'

test('hundreds of steps that come at once are drawn together, and none is lost', async () => {
  const steps = Array.from({ length: 300 }, (_, step): ZmbxUiMessageChunk[] => [
    { type: 'text-start', id: `${step}` },
    { type: 'text-delta', id: `${step}`, delta: `Step ${step}` },
    { type: 'text-end', id: `${step}` },
  ])
  // 300 steps of three chunks, a start and a finish make 902 chunks, far more than the 60 drawings
  // allowed below.
  const chunks: ZmbxUiMessageChunk[] = [{ type: 'start', messageId: 'answer' }, ...steps.flat(), { type: 'finish' }]
  const stream = new ReadableStream<ZmbxUiMessageChunk>({
    start(controller) {
      for (const chunk of chunks) controller.enqueue(chunk)
      // Closed at once, so the whole answer lies ready before the client begins to read.
      controller.close()
    },
  })
  const thread = createChatThread({
    id: 'key',
    messages: [],
    transport: { sendMessages: async () => stream, reconnectToStream: async () => null },
    // An error would otherwise end in the thread and the test would fail later with a wrong count.
    onError(error) {
      throw error
    },
  })
  let drawn = 0
  // With `sync` the watcher runs at each change; the usual flush would join several into one and
  // make the count look better than it is.
  watch(
    () => thread.view.newest,
    () => void (drawn += 1),
    { flush: 'sync' },
  )
  await (await thread.client()).sendMessage({ text: 'Work' })
  expect(thread.view.newest?.parts).toHaveLength(300)
  expect(thread.view.newest?.parts.at(-1)).toMatchObject({ text: 'Step 299', state: 'done' })
  expect(drawn).toBeLessThan(60)
})
