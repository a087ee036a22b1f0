/*
 * Drives the warm-up of indexed documents against a fake host whose answers are held back until a
 * test releases them. Adding a document runs the indexing callback and queues the reading; settle
 * then ends one reading at a time, so the status can be checked in between. What the callbacks
 * report is collected in one list, in order.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test } from 'vitest'
import { shallowRef } from 'vue'
import { createCancellation } from '../../../../common/lib/appErrors.ts'
import type { IndexedDocument, WarmupRequest } from '../../../../common/types/rag.ts'
import { fakeHostApi, type FakeHostApi } from '../../../testing/hostApi.ts'
import { kmWarmupLabel, setUpWarmup, type WarmupDeps } from './warmup.ts'

let host: FakeHostApi
/** Answers the oldest warm-up that runs. */
let settle: (error?: Error) => Promise<void>

beforeEach(() => {
  // Each request parks its own resolver here, so a reading stays under way until settle takes the
  // oldest one out.
  const waiting: ((error?: Error) => void)[] = []
  host = fakeHostApi({
    warmupKVCacheForDocument: () =>
      new Promise((resolve, reject) => waiting.push((error) => (error ? reject(error) : resolve({ success: true })))),
    cancelKmWarmup: () => ({ success: true }),
  })
  settle = async (error) => {
    waiting.shift()?.(error)
    // Lets the follow-up work run, such as the start of the next document, before a test looks at
    // the result.
    await flushPromises()
  }
})

const turn: Omit<WarmupRequest, 'groups'> = { model: { backend: 'llamaCPP', modelId: 'm' }, tools: [] }

const grouped = (hash: string): IndexedDocument => ({
  filename: hash,
  filepath: hash,
  type: 'txt',
  hash,
  isChecked: true,
  splitDB: [{ pageContent: `text of ${hash}`, metadata: {} }],
  mergedGroups: [{ groupId: hash, startChunkIdx: 0, endChunkIdx: 0 }],
  mergedGroupsMeta: { chunkSize: 1, chunkOverlap: 0, maxTokensPerGroup: 1, chunkCount: 1 },
})

function setUp(fields: Partial<WarmupDeps> = {}) {
  // A shallow ref notices only a new array, so documents are added and replaced by assigning a
  // copy, not by changing the list in place.
  const documents = shallowRef<IndexedDocument[]>([])
  const told: string[] = []
  const warmup = setUpWarmup({
    documents,
    replaceDocument: (next) =>
      void (documents.value = documents.value.map((document) => (document.hash === next.hash ? next : document))),
    isInEffect: () => true,
    nextTurn: async () => turn,
    activeModel: () => 'm',
    prepareEmbedding: async () => ({ embeddingServerUrl: 'http://embed' }),
    onCompleted: () => void told.push('completed'),
    onFailed: (error) => void told.push(String(error)),
    ...fields,
  })
  const add = (hash: string) =>
    warmup.indexWithKmWarmup(async (config) => {
      // Logs which embedding server the indexing was given; without a config the entry ends in
      // undefined.
      told.push(`${hash} with ${config?.embeddingServerUrl}`)
      documents.value = [...documents.value, grouped(hash)]
      return grouped(hash)
    })
  return { ...warmup, add, documents, told }
}

test('documents are read one after the other, each once a model', async () => {
  const { add, documents, told, kmWarmupStatus } = setUp()
  // Both calls resolve while the first reading is still held back: indexing doesn't wait for it,
  // and the total is already 2.
  await Promise.all([add('a'), add('b')])
  expect([host.callsOf('warmupKVCacheForDocument'), kmWarmupStatus.value]).toEqual([
    [[{ groups: [{ groupId: 'a', content: 'text of a' }], ...turn }]],
    expect.objectContaining({ phase: 'warming', current: 1, total: 2 }),
  ])
  await settle()
  expect(kmWarmupStatus.value).toMatchObject({ current: 2, total: 2, estimateMs: expect.any(Number) })
  await settle()
  expect([
    kmWarmupStatus.value,
    told,
    documents.value.map(({ mergedGroupsMeta }) => mergedGroupsMeta?.warmedModels),
  ]).toEqual([null, ['a with http://embed', 'b with http://embed', 'completed'], [['m'], ['m']]])
})

test('a failure ends the reading, and is told once', async () => {
  const { add, told, kmWarmupBlocking } = setUp()
  await Promise.all([add('a'), add('b'), add('c')])
  await settle()
  await settle(new Error('no room'))
  // The first three entries are the indexing of a, b and c. Only the error follows, with no
  // completion, and c is never sent to the host.
  expect([told.slice(3), kmWarmupBlocking.value, host.callsOf('warmupKVCacheForDocument').length]).toEqual([
    ['Error: no room'],
    false,
    2,
  ])
})

test('a cancel unlocks at once; what was being indexed is kept and not read ahead', async () => {
  const { add, documents, told, kmWarmupBlocking, cancelKmWarmup } = setUp()
  await add('a')
  // Not awaited, so that the cancel falls in the middle of indexing b.
  const indexing = add('b')
  cancelKmWarmup()
  expect([kmWarmupBlocking.value, host.callsOf('cancelKmWarmup').length]).toEqual([false, 1])
  await indexing
  // The cancelled reading rejects late; two entries in the list, one for each indexing, show that
  // this isn't told as a failure.
  await settle(new Error('Warmup cancelled'))
  expect([documents.value.length, kmWarmupBlocking.value, told.length]).toEqual([2, false, 2])
})

// Both failures lead to indexing without a config, but declining is the user's own choice and
// isn't reported.
test.each([
  ['a declined download', createCancellation(), []],
  ['a server that fails', new Error('no server'), ['Error: no server']],
])('after %s the document is indexed without groups', async (_, failure, told) => {
  const { add, told: heard } = setUp({ prepareEmbedding: () => Promise.reject(failure) })
  await add('a')
  expect(heard).toEqual([...told, 'a with undefined'])
})

test('the line above the prompt counts down once a speed is known', () => {
  // 90,000 ms less 30,500 leaves 59,500, shown as 0:59. The last estimate of 1,000 ms is already
  // used up after 30 seconds, so the time spent is shown instead.
  expect([
    kmWarmupLabel({ phase: 'analyzing', since: 0 }, 65_000),
    kmWarmupLabel({ phase: 'warming', current: 2, total: 3, estimateMs: 90_000, since: 0 }, 30_500),
    kmWarmupLabel({ phase: 'warming', current: 1, total: 1, estimateMs: 1000, since: 0 }, 30_000),
  ]).toEqual([
    'Analyzing the documents · 1:05 so far',
    'Reading document 2 of 3 · 0:59 left',
    'Reading document 1 of 1 · 0:30 so far',
  ])
})
