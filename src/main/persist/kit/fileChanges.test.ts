/*
 * Runs the queue of changes against real files in a test folder, with a small list of numbers as
 * the document. `makeList` ties the queue to the real reader and notes the outcome of each read.
 * Failures come from two sides: a file in the place of a folder, or one read that throws. The
 * tests then compare what callers were told with what lies on the disk, often after asking for
 * another try.
 */
import { readFileSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { z } from 'zod'
import { makeFileChanges } from './fileChanges.ts'
import { readDocument } from './jsonDocument.ts'
import { makeStoreSide } from './storeSide.ts'
import { testDeps } from './testDeps.ts'
import { useTestUserData } from './testUserData.ts'

// The real functions go on working; the spy is there so that a single read can be made to fail.
vi.mock(import('node:fs'), { spy: true })

const data = useTestUserData()
const place = { logSource: 'tests', getPath: () => '', getDemoPath: () => '', wipeFailed: '' }

/** A file that holds a list; adding to it answers the new length, and a negative one is refused. */
function makeList({ isDemo = false, name = 'list.json' } = {}) {
  const file = { path: data.path(name), isDemo }
  // One entry for each time the file itself is read, so its length shows how many changes shared a
  // read.
  const reads: string[] = []
  const deps = testDeps()
  const kind = { side: makeStoreSide(deps, place), schema: z.array(z.number()), unreadable: 'no list' }
  const read = async (path: typeof file) => {
    const found = await readDocument(path, kind)
    reads.push(found.status)
    return found
  }
  const changes = makeFileChanges<number[]>(deps.writes, read, { keepsUnwritten: true })
  // The rule may run again when a change is kept for later, so it works only from what it is
  // given. A missing or an unreadable file counts as an empty list.
  const add = (value: number) =>
    changes.change(file, (found) => {
      if (value < 0) throw new Error('too small')
      const write = [...(found.status === 'ok' ? found.document : []), value]
      return { write, result: write.length }
    })
  // Reads `list.json` whatever name the list was given, so it fits only lists with the default
  // name.
  const readAlone = () => changes.runAlone(file, () => data.json('list.json'))
  return {
    add,
    readAlone,
    reads,
    readNow: () => changes.read(file),
    remove: () => changes.remove(file),
    writeUnwritten: deps.writes.writeUnwritten,
  }
}

/**
 * Only the next read fails, whichever file it is for, so this has to come right before the call
 * that should meet it.
 */
function refuseNextRead() {
  vi.mocked(readFileSync).mockImplementationOnce(() => {
    throw Object.assign(new Error('The drive is away'), { code: 'EIO', errno: -5 })
  })
}

test('changes that wait behind each other share one write, in the order of their calls', async () => {
  const { add, reads } = makeList()
  const first = add(0)
  // Lets the first write begin. The 50 changes called after that can't join it and gather in a
  // second batch: 51 changes, two reads.
  await new Promise((resolve) => setImmediate(resolve))
  const lengths = await Promise.all([first, ...Array.from({ length: 50 }, (_, index) => add(index + 1))])
  const numbers = Array.from({ length: 51 }, (_, index) => index)
  expect(lengths).toEqual(numbers.map((index) => index + 1))
  expect(await data.json('list.json')).toEqual(numbers)
  expect(reads).toEqual(['missing', 'ok'])
})

test('readers and later changes get every change called before, also one that the disk did not take', async () => {
  const [{ add, readNow }, full] = [makeList(), makeList({ name: 'full/list.json' })]
  const added = add(1)
  // Not awaited before, yet the read sees the 1: it waits in the same chain behind the write.
  expect(await readNow()).toEqual({ status: 'ok', document: [1] })
  await added
  await data.put('full', 'a file in the place of the folder')
  await expect(full.add(2)).rejects.toThrow()
  expect(await full.readNow()).toEqual({ status: 'ok', document: [2] })
  await data.remove('full')
  // The 2 was kept when its write failed. Adding 3 applies it first and writes [2, 3]; 4 then
  // follows.
  for (const value of [3, 4]) await full.add(value)
  expect(await data.json('full/list.json')).toEqual([2, 3, 4])
})

test('what the disk did not take is written as soon as it does, also when nothing else changes', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const { add, readNow } = makeList({ name: 'held/list.json' })
  await data.put('held', 'a file in the place of the folder')
  await expect(add(1)).rejects.toThrow()
  vi.runOnlyPendingTimers()
  // Waits in the file's chain behind the second try, which fails as well because the folder is
  // still blocked.
  await readNow()
  // The first timer has fired, so one that is pending now was set by the failed second try.
  await vi.waitUntil(() => vi.getTimerCount() > 0)
  await data.remove('held')
  vi.runOnlyPendingTimers()
  await readNow()
  expect(await data.json('held/list.json')).toEqual([1])
})

test.each([
  ['follows once it can', { isDemo: false, isUnreadBefore: false }, [1, 2], ['list.json']],
  [
    'that nobody could read before follows as well',
    { isDemo: false, isUnreadBefore: true },
    [1, 2],
    ['list.json', 'list.json.unreadable-TIME'],
  ],
  ['of a Shared Use run is lost', { isDemo: true, isUnreadBefore: false }, [1], ['list.json']],
])('a change of a file that can’t be read for a moment %s, and the file stays', async (_, options, content, names) => {
  await data.put('list.json', '[1]')
  const { add, readNow, writeUnwritten } = makeList(options)
  // A failed read marks the file as unknown to somebody who has gone on without it. The later
  // write therefore sets the old file aside, though it can be read again by then and its 1 is
  // carried over.
  if (options.isUnreadBefore) {
    refuseNextRead()
    await readNow()
  }
  refuseNextRead()
  await expect(add(2)).rejects.toThrow('The drive is away')
  expect(await data.json('list.json')).toEqual([1])
  await writeUnwritten()
  expect(await data.json('list.json')).toEqual(content)
  expect(await data.names()).toEqual(names)
})

test('a change while the folder is away joins what the file holds', async () => {
  const { add, writeUnwritten } = makeList({ name: 'drive/list.json' })
  await data.put('away/list.json', '[1]')
  await data.put('drive', 'a file in the place of the folder')
  // The change ran over a missing file, so the step is kept and not its outcome [2]. Run again
  // over [1], it gives [1, 2]; the kept outcome would have cost the 1.
  await expect(add(2)).rejects.toThrow()
  await data.remove('drive')
  await rename(data.path('away'), data.path('drive'))
  await writeUnwritten()
  expect(await data.json('drive/list.json')).toEqual([1, 2])
})

test('what is removed stays so, also when a change of it still waits', async () => {
  await data.put('list.json', '[1]')
  const { add, remove, writeUnwritten } = makeList()
  refuseNextRead()
  await expect(add(2)).rejects.toThrow('The drive is away')
  // The removal is queued first and forgets the kept change, so the try behind it has nothing to
  // apply and doesn't create the file anew.
  await Promise.all([remove(), writeUnwritten()])
  expect(await data.names()).toEqual([])
})

test('a job between two changes sees only the first, and a refused change fails only its caller', async () => {
  const { add, readAlone } = makeList()
  // The refused -1 shares a batch with 1 and leaves its list as it was. The job closes that batch,
  // so 2 starts another one behind it and isn't seen by the job.
  const outcomes = await Promise.allSettled([add(1), add(-1), readAlone(), add(2)])
  expect(outcomes.map((outcome) => (outcome.status === 'fulfilled' ? outcome.value : String(outcome.reason)))).toEqual([
    1,
    'Error: too small',
    [1],
    2,
  ])
  expect(await readAlone()).toEqual([1, 2])
})

test.each([
  ['is set aside before the first write over it', false, ['list.json', 'list.json.unreadable-TIME']],
  ['of a Shared Use run is simply replaced', true, ['list.json']],
])('an unreadable file %s', async (_, isDemo, names) => {
  // Broken content, unlike a read that the disk refuses, doesn't stop the change: it starts from
  // an empty list, and 3 is all that the new file holds.
  await data.put('list.json', '[1, 2')
  const { add } = makeList({ isDemo })
  await add(3)
  expect(await data.names()).toEqual(names)
  expect(await data.json('list.json')).toEqual([3])
})
