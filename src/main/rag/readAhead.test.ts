/*
 * Checks both steps of reading a document ahead: merging its chunks into groups, and sending those
 * groups to the language server while nobody else wants the place. The first two tests talk to a
 * fake llama server. The others use `world()`, whose `prefill` hangs until the test finishes it or
 * its signal aborts, and they occupy the turn queue with text requests to decide when reading must
 * stop or wait.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { dummyImage, mediaRequest } from '../../../tests/fakes/comfyui/requests.ts'
import { startLlamaServer, type RunningLlamaServer } from '../../../tests/fakes/llama-server/start.ts'
import { augmentSystemPrompt } from '../../common/lib/chat/retrievedContext.ts'
import { prefill } from '../chat/prefill.ts'
import { createChatWorld, localModel, turnRequest } from '../chat/testWorld.ts'
import { createReadAhead } from './readAhead.ts'
import { buildMergedGroups } from './search/mergedGroups.ts'

interface Body {
  messages: { content: string }[]
  max_tokens: number
}

let server: RunningLlamaServer
beforeAll(async () => {
  server = await startLlamaServer()
})
afterAll(() => server.stop())

/**
 * A count of 4000 gives 4000 one-letter words in 7999 characters, so counting words and estimating
 * from letters lead to different groups below.
 */
const chunks = (...tokens: number[]) =>
  tokens.map((count) => ({ pageContent: 'a '.repeat(count).trim(), metadata: {} }))
const ranges = ({ mergedGroups }: Awaited<ReturnType<typeof buildMergedGroups>>) =>
  mergedGroups.map(({ startChunkIdx, endChunkIdx }) => [startChunkIdx, endChunkIdx])

test('neighbouring chunks make groups that a model can take in', async () => {
  const embeddingServerUrl = server.baseUrl
  const document = { hash: 'h', splitDB: chunks(4000, 4000, 4000, 4000, 14_000, 1) }
  const grouped = await buildMergedGroups(document, { embeddingServerUrl })
  // Three chunks of 4000 stay below the limit of 13,000 and a fourth would pass it. The chunk of
  // 14,000 is too large by itself, yet it is kept whole in a group of its own.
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
  // Now a chunk of 4000 words counts as about 2000 and that of 14,000 as about 7000: four make
  // 8000, the fifth would make 15,000, so it starts the second group.
  expect(ranges(estimated)).toEqual([
    [0, 3],
    [4, 5],
  ])
})

test('a group is read with the very beginning that the questions about it have', async () => {
  const tool = {
    name: 'weather',
    description: 'Tells the weather.',
    inputSchema: { properties: { at: { type: 'string' } } },
  }
  const chat = createChatWorld({ localServer: () => server.baseUrl, tools: { byName: { weather: () => 'sunny' } } })
  const model = localModel({ chatTemplateKwargs: { enable_thinking: false }, readiness: undefined })
  const readAhead = createReadAhead({
    queue: chat.queue,
    ensureChatBackendReady: async () => {},
    prefill: (beginning, signal) => prefill(chat.models, beginning, signal),
    onKernelEvent: chat.onKernelEvent,
  })
  await readAhead.warmupKmDocument({ groups: [{ groupId: 'g', content: 'One two' }], model, tools: [tool] })
  const systemPrompt = augmentSystemPrompt('Help.', ['One two'], true)
  await chat.run(turnRequest('One?', model, { systemPrompt, tools: [tool] }))

  // The server is shared by the tests here, so just the last two requests count: the prefill, then
  // the turn's question.
  const [ahead, question] = (await server.requests()).slice(-2).map(({ body }) => body as unknown as Body)
  expect(ahead!.max_tokens).toBe(1)
  // The limit differs by design and the messages need only share their beginning. Everything else,
  // such as the tools, has to be the same in the question.
  const { messages, max_tokens: _limit, ...rest } = ahead!
  expect(question).toMatchObject(rest)
  expect(question!.messages[0]!.content.startsWith(messages[0]!.content)).toBe(true)
})

/**
 * Each call has its own queue and its own record, `read`, of the groups that were read to their
 * end.
 */
function world() {
  const { queue, onKernelEvent } = createChatWorld()
  const read: string[] = []
  let running: { group: string; finish(): void } | undefined
  const readAhead = createReadAhead({
    queue,
    ensureChatBackendReady: async () => {},
    prefill: ({ systemPrompt }, signal) =>
      new Promise((resolve, reject) => {
        // The prompt ends with the group's content, and `request` uses one-letter contents equal
        // to the ids, so the last character names the group.
        const group = systemPrompt.at(-1)!
        const end = (settle: () => void) => {
          running = undefined
          settle()
        }
        // An aborted group is not added to `read`; only `finish` does that.
        signal.addEventListener('abort', () => end(() => reject(signal.reason)))
        running = {
          group,
          finish() {
            read.push(group)
            end(resolve)
          },
        }
      }),
    onKernelEvent,
  })
  // Polls, because the warmup passes through the queue before it reaches `prefill`.
  const reading = (group: string) => expect.poll(() => running?.group).toBe(group)
  return { queue, readAhead, read, reading, finish: () => running?.finish(), isReading: () => running !== undefined }
}
const request = {
  groups: ['a', 'b'].map((groupId) => ({ groupId, content: groupId })),
  model: localModel({ readiness: undefined }),
  tools: [],
}

test('reading ahead gives way to a turn, and goes on where it was', async () => {
  const { queue, readAhead, read, reading, finish, isReading } = world()
  const done = readAhead.warmupKmDocument(request)
  await reading('a')
  finish()
  await reading('b')
  // Resolves once the turn has the place, which the reader of 'b' must have given up by then.
  await queue.submitTextRequest({ runId: 'turn', conversationKey: 'c', needsGpu: false, joinsTurnQueue: true })
  expect([read, isReading()]).toEqual([['a'], false])
  queue.finishTextRequest('turn')
  // A group leaves the list only after its prefill succeeds, so 'b' starts again while 'a' is not
  // repeated.
  await reading('b')
  finish()
  expect([await done, read]).toEqual([{ success: true }, ['a', 'b']])
})

test('a picture that came in line behind it goes first', async () => {
  const { queue, readAhead, reading } = world()
  await queue.submitTextRequest({ runId: 'turn', conversationKey: 'c', needsGpu: false, joinsTurnQueue: true })
  // The cancel at the end rejects this promise; without the catch that would be an unhandled
  // rejection.
  const stopped = readAhead.warmupKmDocument(request).catch(() => {})
  const picture = queue.submitArtifactRun(mediaRequest('picture', dummyImage))
  queue.finishTextRequest('turn')
  await picture
  await reading('a')
  await readAhead.cancelKmDocumentWarmup()
  await stopped
})

test('it can be stopped at once, while it reads and while it waits', async () => {
  const { queue, readAhead, reading, isReading } = world()
  // With nothing started there is nothing to abort, and that counts as success too.
  expect(await readAhead.cancelKmDocumentWarmup()).toEqual({ success: true })
  const first = readAhead.warmupKmDocument(request)
  await reading('a')
  await readAhead.cancelKmDocumentWarmup()
  await expect(first).rejects.toThrow('Warmup cancelled')
  expect(isReading()).toBe(false)

  await queue.submitTextRequest({ runId: 'turn', conversationKey: 'c', needsGpu: false, joinsTurnQueue: true })
  const second = readAhead.warmupKmDocument(request)
  // The turn still holds the queue, so this cancels a warmup that has not begun to read.
  await readAhead.cancelKmDocumentWarmup()
  await expect(second).rejects.toThrow('Warmup cancelled')
  expect(queue.turnQueueHolder()).toBe('turn')
  queue.finishTextRequest('turn')
  // A cancelled warmup must leave nothing in line that would take the place after the turn.
  expect(queue.turnQueueHolder()).toBeNull()
})
