/*
 * Checks the queue that embeds new documents ahead of their first search. A single list records
 * requests and warnings in order, so it shows what was asked and also what was left out. The fake
 * server's model and the document names steer each case.
 */
import { expect, test } from 'vitest'
import type { IndexedDocument } from '../../common/types/rag.ts'
import { createEarlyReading } from './earlyReading.ts'

test('a new document is read by the server that runs with its model, and none is started or hurt for it', async () => {
  const asked: string[] = []
  let served: string | undefined = 'm'
  const { hasSearched, readEarly, stopReading } = createEarlyReading({
    getEmbeddingServerUrl: (_service, model) => (model === served ? 'http://server' : null),
    async retrieveChunks({ ragList: [document], backendBaseUrl, embeddingModel }, { isEarly, signal } = {}) {
      asked.push(`${document!.filename} ${backendBaseUrl} ${embeddingModel} ${isEarly}`)
      if (document!.filename === 'broken') throw new Error('gone')
      // This request ends only when it is aborted, which holds up the documents behind it.
      if (document!.filename === 'long') await new Promise((_, reject) => signal?.addEventListener('abort', reject))
      return []
    },
    warn: (message) => void asked.push(message),
  })
  const document = (filename: string) => ({ filename, hash: filename }) as IndexedDocument
  // No search has named a model yet, so nothing is asked.
  await readEarly(document('before any search'))
  hasSearched({ embeddingServiceName: 'llamacpp-backend', embeddingModel: 'm' })
  const reading = Promise.all(['broken', 'long', 'taken off', 'book'].map((name) => readEarly(document(name))))
  // The three entries are the broken document, its warning and the long one, which now blocks the
  // queue.
  await expect.poll(() => asked).toHaveLength(3)
  // One is aborted while it is read and the other while it waits: the first leaves no warning, the
  // second no request.
  stopReading(['long', 'taken off'])
  await reading
  // The server now runs another model, so the last document is passed over in silence.
  served = 'another'
  await readEarly(document('while an agent searches'))
  expect(asked).toEqual([
    'broken http://server m true',
    'A document is read with its first question: gone',
    'long http://server m true',
    'book http://server m true',
  ])
})
