/*
 * Runs `createRetrievalWorker` against a real child process whose script is a fake, to check how
 * answers find their calls and what follows a crash or a failed start. `start` resets the shared
 * state and spawns the worker; the tests then call it through `add` and `search`, and `lines`
 * collects what is logged.
 */
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import type { EmbedInquiry, IndexedDocument } from '../../common/types/rag.ts'
import { createRetrievalWorker, type RetrievalWorker } from './retrievalWorker.ts'

let worker: RetrievalWorker
let shuttingDown = false
let lines: string[] = []

function start() {
  shuttingDown = false
  lines = []
  const note = (text: string) => void lines.push(text)
  worker = createRetrievalWorker({
    entry: join(import.meta.dirname, '../../../tests/fakes/retrievalWorker.ts'),
    embeddingCachePath: '/cache',
    isShuttingDown: () => shuttingDown,
    logger: { info: note, error: note },
  })
  worker.spawnRetrievalUtilityProcess()
}
afterEach(() => {
  vi.useRealTimers()
  // Set before `kill`, because the exit that follows schedules a new start, which asks
  // `isShuttingDown` when its delay is over.
  shuttingDown = true
  worker.kill()
})

const add = (filename: string) =>
  worker.handleUtilityFunction('addDocumentToRAGList', { document: { filename } as IndexedDocument })
const search = () => worker.handleUtilityFunction('embedInputUsingRag', { inquiry: {} as EmbedInquiry })

test('calls of one type get their own answers, whatever order those come in', async () => {
  start()
  const answers = await Promise.allSettled([
    add('slow'),
    add('quick'),
    add('broken'),
    search(),
    worker.handleUtilityFunction('readDocumentText', { filename: '', filepath: '', type: 'txt' }),
  ])

  expect(answers.map((answer) => (answer.status === 'fulfilled' ? answer.value : answer.reason.message))).toEqual([
    'slow',
    'quick',
    'Invalid document type',
    ['/cache'],
    undefined,
  ])
})

test('a worker that crashes fails its calls; a new one follows, told the same', async () => {
  // Only `setTimeout` is faked: the child and its messages go on in real time, while the new start
  // waits for the clock to be moved.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  start()
  // `slow` fails along with `crash`, since the end of the process rejects every waiting call.
  await expect(Promise.all([add('slow'), add('crash')])).rejects.toThrow('Utility process is not running')
  await expect(search()).rejects.toThrow('Utility process is not running')
  expect(lines).toContain('Retrieval worker exited with code 1')

  vi.advanceTimersByTime(1000)
  expect(await search()).toEqual(['/cache'])
})

test('a worker that cannot be started fails its calls, and is there once the computer has room for it', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const { execPath } = process
  // The path is read at the moment of spawning, so putting it back after `start` spoils the first
  // attempt alone.
  process.execPath = '/nowhere'
  start()
  process.execPath = execPath
  await expect(search()).rejects.toThrow('Utility process is not running')
  // The error is logged just before the new start is scheduled, in the same handler. Once the line
  // is there, the timer is too, and the clock can be moved.
  await expect.poll(() => lines.join('\n')).toContain('/nowhere')
  vi.advanceTimersByTime(1000)
  expect(await search()).toEqual(['/cache'])
})
