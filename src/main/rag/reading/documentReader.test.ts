/*
 * Lets reader threads hang, run out of memory or crash, and checks that each ends with its own
 * message and frees its place.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createDocumentReader } from './documentReader.ts'

test.each([
  ['endless', '“endless” takes too long to be read.'],
  ['greedy', '“greedy” is too large to be searched. Split it into several documents.'],
  ['crash', "“crash” can't be read."],
])('the reader of a document of the kind "%s" ends, and the next document is read', async (kind, message) => {
  // Only `setTimeout` is faked, for the time limit; the memory check runs on `setInterval` and
  // needs real time.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const entry = join(import.meta.dirname, '../testing/strangeReader.ts')
  // With one reader, 'good' can't start before the failed document has given its place back.
  const readDocument = createDocumentReader(entry, { readers: 1, megabytes: 200 })
  const read = (filename: string) => readDocument({ filename, filepath: `/${filename}`, type: 'pdf' })

  const answers = Promise.allSettled([read(kind), read('good')])
  if (kind === 'endless') vi.advanceTimersByTime(10 * 60_000)
  expect(await answers).toEqual([
    { status: 'rejected', reason: new Error(message) },
    { status: 'fulfilled', value: { splitDB: [], hash: 'good' } },
  ])
})
