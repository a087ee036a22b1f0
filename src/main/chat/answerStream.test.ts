/*
 * Feeds `streamAnswer` a model stream with a single thought and a clock that moves only when a
 * thought is sent, then checks the times on the closing `reasoning-end`. Neither row holds a
 * finishing part, so the run ends as a failure, which changes nothing about these times.
 */
import type { TextStreamPart, ToolSet } from 'ai'
import { expect, test } from 'vitest'
import type { ZmbxUiMessageChunk } from '../../common/types/message.ts'
import { streamAnswer } from './answerStream.ts'

const id = '0'

test.each([
  [
    'it goes on',
    [
      { type: 'reasoning-end', id },
      { type: 'text-start', id },
      { type: 'text-delta', id, text: 'Yes.' },
    ],
  ],
  ['it is stopped', [{ type: 'abort' }]],
])('a model that pauses after its last thought has thought until %s, as whoever watches has seen', async (_, rest) => {
  const parts = [
    { type: 'reasoning-start', id },
    { type: 'reasoning-delta', id, text: 'Hm.' },
    ...rest,
  ] as TextStreamPart<ToolSet>[]
  const chunks: ZmbxUiMessageChunk[] = []
  let time = 1000
  await streamAnswer(ReadableStream.from(parts) as ReadableStream<TextStreamPart<ToolSet>>, {
    messageId: 'm',
    tools: {},
    pending: new Map(),
    metadata: { of: () => undefined, atStop: () => undefined },
    failure: () => undefined,
    signal: new AbortController().signal,
    // Both times are taken at 1000, before the chunk gets here; the clock then jumps to 2400, so
    // only a fresh look at closing can give that.
    send(chunk) {
      chunks.push(chunk)
      if (chunk.type === 'reasoning-delta') time += 1400
    },
    now: () => time,
  })
  expect(chunks.find(({ type }) => type === 'reasoning-end')).toMatchObject({
    providerMetadata: { zmbx: { reasoningStarted: 1000, reasoningFinished: 2400 } },
  })
})
