import { expect, test } from 'vitest'
import type { IndexedDocument } from '../../common/types/rag.ts'
import { createEarlyReading } from './earlyReading.ts'

test('a new document is read by the server that runs, and none is started or hurt for it', async () => {
  const asked: string[] = []
  let url: string | null = 'http://server'
  const { hasSearched, readEarly } = createEarlyReading({
    ensureEmbeddingServerReady: async () => {},
    getEmbeddingServerUrl: () => url,
    async retrieveChunks({ ragList: [document], backendBaseUrl, embeddingModel }) {
      asked.push(`${document!.filename} ${backendBaseUrl} ${embeddingModel}`)
      if (document!.filename === 'broken') throw new Error('gone')
    },
    warn: (message) => void asked.push(message),
  })
  const document = (filename: string) => ({ filename }) as IndexedDocument
  await readEarly(document('before any search'))
  hasSearched({ embeddingServiceName: 'llamacpp-backend', embeddingModel: 'm' })
  await Promise.all([readEarly(document('broken')), readEarly(document('book'))])
  url = null
  await readEarly(document('after the server ended'))
  expect(asked).toEqual([
    'broken http://server m',
    'A document is read with its first question: gone',
    'book http://server m',
  ])
})
