import { afterAll, beforeAll, expect, test } from 'vitest'
import { startLlamaServer, type RunningLlamaServer } from '../../../tests/fakes/llama-server/start.ts'
import { GROUP_SEPARATOR, trevaneKmContextPrefix, type WarmupWorkerRequest } from '../../common/types/rag.ts'
import { createChatWorld } from '../chat/testWorld.ts'
import { onKernelEvent } from '../kernel/events/eventBus.ts'
import { createReadAhead } from './readAhead.ts'
import { buildMergedGroups, createPrefill } from './search/mergedGroups.ts'

let server: RunningLlamaServer
beforeAll(async () => {
  server = await startLlamaServer()
})
afterAll(() => server.stop())

const chunks = (...tokens: number[]) =>
  tokens.map((count) => ({ pageContent: 'a '.repeat(count).trim(), metadata: {} }))
const ranges = ({ mergedGroups }: Awaited<ReturnType<typeof buildMergedGroups>>) =>
  mergedGroups.map(({ startChunkIdx, endChunkIdx }) => [startChunkIdx, endChunkIdx])

test('neighbouring chunks make groups that a model can take in', async () => {
  const embeddingServerUrl = server.baseUrl
  const document = { hash: 'h', splitDB: chunks(4000, 4000, 4000, 4000, 14_000, 1) }
  const grouped = await buildMergedGroups(document, { embeddingServerUrl })
  expect(ranges(grouped)).toEqual([
    [0, 2],
    [3, 3],
    [4, 4],
    [5, 5],
  ])
  expect(grouped.mergedGroups[0].groupId).toMatch(/^[0-9a-f]{32}$/)
  expect(grouped.mergedGroupsMeta).toMatchObject({ maxTokensPerGroup: 13_000, chunkCount: 6 })
  // Two letters a word and separators: a quarter of the letters is half of the words.
  const estimated = await buildMergedGroups(document, { embeddingServerUrl: 'http://127.0.0.1:9' })
  expect(ranges(estimated)).toEqual([
    [0, 3],
    [4, 5],
  ])
})

test('a group is read by the words that a question begins with, and a failure names it', async () => {
  const { warmupKVCache, abortKVCacheWarmup } = createPrefill()
  abortKVCacheWarmup()
  const request = {
    groups: [{ groupId: 'g', content: `One${GROUP_SEPARATOR}two` }],
    modelId: 'a---b',
    chatTemplateKwargs: { enable_thinking: false },
    llmBackendUrl: server.baseUrl,
  }
  expect(await warmupKVCache(request)).toEqual({ success: true })
  expect((await server.requests()).at(-1)?.body).toMatchObject({
    model: 'a---b',
    max_tokens: 1,
    messages: [{ role: 'system', content: trevaneKmContextPrefix('One\n\ntwo') }, { role: 'user' }],
    chat_template_kwargs: { enable_thinking: false },
  })
  expect(await warmupKVCache({ ...request, llmBackendUrl: `${server.baseUrl}/wrong` })).toEqual({
    success: false,
    error: 'HTTP 404 warming group g',
  })
  const stopped = warmupKVCache(request)
  abortKVCacheWarmup()
  expect(await stopped).toEqual({ success: false, error: 'Warmup cancelled' })
})

function world() {
  const { queue } = createChatWorld()
  const read: string[] = []
  let running: { group: string; end(isDone: boolean): void } | undefined
  const readAhead = createReadAhead({
    queue,
    ensureChatBackendReady: async () => {},
    languageServerUrl: () => 'http://127.0.0.1:1',
    prefill: ({ groups: [{ groupId }] }: WarmupWorkerRequest) =>
      new Promise((resolve) => {
        running = {
          group: groupId,
          end(isDone) {
            running = undefined
            if (isDone) read.push(groupId)
            resolve(isDone ? { success: true } : { success: false, error: 'Warmup cancelled' })
          },
        }
      }),
    abortPrefill: async () => running?.end(false),
    onKernelEvent,
    warn() {},
  })
  const reading = (group: string) => expect.poll(() => running?.group).toBe(group)
  return { queue, readAhead, read, reading, finish: () => running?.end(true), isReading: () => running !== undefined }
}
const groups = ['a', 'b'].map((groupId) => ({ groupId, content: groupId }))

test('reading ahead gives way to a turn, and goes on where it was', async () => {
  const { queue, readAhead, read, reading, finish, isReading } = world()
  const done = readAhead.warmupKmDocument({ groups, modelId: 'm' })
  await reading('a')
  finish()
  await reading('b')
  await queue.submitTextRequest({ runId: 'turn', conversationKey: 'c', needsGpu: false, joinsTurnQueue: true })
  expect([read, isReading()]).toEqual([['a'], false])
  queue.finishTextRequest('turn')
  await reading('b')
  finish()
  expect([await done, read]).toEqual([{ success: true }, ['a', 'b']])
})

test('it can be stopped at once, while it reads and while it waits', async () => {
  const { queue, readAhead, reading, isReading } = world()
  expect(await readAhead.cancelKmDocumentWarmup()).toEqual({ success: true })
  const first = readAhead.warmupKmDocument({ groups, modelId: 'm' })
  await reading('a')
  await readAhead.cancelKmDocumentWarmup()
  await expect(first).rejects.toThrow('Warmup cancelled')
  expect(isReading()).toBe(false)

  await queue.submitTextRequest({ runId: 'turn', conversationKey: 'c', needsGpu: false, joinsTurnQueue: true })
  const second = readAhead.warmupKmDocument({ groups, modelId: 'm' })
  await readAhead.cancelKmDocumentWarmup()
  await expect(second).rejects.toThrow('Warmup cancelled')
  expect(queue.turnQueueHolder()).toBe('turn')
  queue.finishTextRequest('turn')
  expect(queue.turnQueueHolder()).toBeNull()
})
