/*
 * Checks with a faked clock that readers share one parsed document until a minute has passed
 * without any.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import { rememberLast } from './fileMemory.ts'

test('what a file holds is kept for the next reader, and let go a minute after the last one', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const file = { path: join(temporaryFolder(), 'documents.json'), isDemo: false }
  writeFileSync(file.path, '{}')
  let parsed = 0
  const memory = rememberLast(async () => ({ status: 'ok', document: { parsed: ++parsed } }))
  const readAfter = async (seconds: number) => {
    vi.advanceTimersByTime(seconds * 1000)
    await memory.read(file)
    return parsed
  }
  // The reads come at 0, 50, 100 and 161 seconds. The one at 100 still finds the document, since
  // the read at 50 began the minute anew; 61 seconds of quiet end it.
  expect([await readAfter(0), await readAfter(50), await readAfter(50), await readAfter(61)]).toEqual([1, 1, 1, 2])
})
