/*
 * Sends one answer that repeats its call ids through `withOwnCallIds`, and checks that the four
 * parts of a call keep one common id while no two calls share one.
 */
import { expect, test } from 'vitest'
import { withOwnCallIds } from './callIds.ts'

test('a server that numbers the calls of each answer anew gives each call an id of its own', async () => {
  const call = (id: string) => [
    { type: 'tool-input-start', id, toolName: 'look' },
    { type: 'tool-input-delta', id, delta: '{}' },
    { type: 'tool-input-end', id },
    { type: 'tool-call', toolCallId: id, toolName: 'look', input: '{}' },
  ]
  const answer = [...call('0'), ...call('0'), ...call('1'), { type: 'text-start', id: '0' }]
  const doStream = async () => ({ stream: ReadableStream.from(answer) })
  const model = withOwnCallIds({ specificationVersion: 'v4', supportedUrls: {}, doStream } as never, new Set())
  // The set of taken ids starts empty, so '1' is taken only because the prompt holds this earlier
  // call.
  const asked = { type: 'tool-call', toolCallId: '1', toolName: 'look', input: {} }
  const { stream } = await model.doStream({ prompt: [{ role: 'assistant', content: [asked] }] } as never)
  const ids: unknown[] = []
  for await (const part of stream) ids.push('toolCallId' in part ? part.toolCallId : 'id' in part && part.id)
  const [first, second, third] = [ids[0], ids[4], ids[8]]
  expect(ids).toEqual([...Array(4).fill(first), ...Array(4).fill(second), ...Array(4).fill(third), '0'])
  // The first '0' is free and stays. The second '0' and the '1' are renamed, which with '1' itself
  // makes four different ids.
  expect([first, new Set([first, second, third, '1']).size]).toEqual(['0', 4])
  expect(second).toMatch(/^\w{9}$/)
})
