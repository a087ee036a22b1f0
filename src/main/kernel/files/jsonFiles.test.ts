/*
 * Runs the JSON file helpers against real files and compares what they answer with what they leave
 * on disk. The first tests follow an atomic write through its flushes, its temporary name and its
 * cleanup after a failure. Later ones cover how a read sorts its outcomes, which names count as
 * ids, and the order in which write chains run their jobs.
 */
import { existsSync, readdirSync } from 'node:fs'
import { mkdir, open } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { useTestUserData } from '../../persist/kit/testUserData.ts'
import {
  atomicWriteJson,
  isSafeFileId,
  listFileIds,
  makeWriteChains,
  readJson,
  removeFile,
  temporaryName,
} from './jsonFiles.ts'

const data = useTestUserData()

test('a file is written as one line, in a folder that is made for it', async () => {
  // `JSON.stringify` drops the undefined title but keeps the null key.
  await atomicWriteJson(data.path('a/b/index.json'), { schemaVersion: 1, title: undefined, threads: [], key: null })
  expect(await data.text('a/b/index.json')).toBe('{"schemaVersion":1,"threads":[],"key":null}\n')
  expect(await data.names('a/b')).toEqual(['index.json'])
})

test.runIf(process.platform === 'linux')(
  'what was written or removed outlasts a power cut, and no file stays open',
  async () => {
    const file = data.path('a.json')
    await data.put('b.json', '{}')
    // Opened only to reach the prototype that file handles share: a spy there also sees the
    // handles that the helpers open themselves.
    const handle = await open(data.path('b.json'))
    const flushes: string[] = []
    const spies = (['datasync', 'sync'] as const).map((kind) =>
      vi.spyOn(Object.getPrototypeOf(handle), kind).mockImplementation(async () => {
        // Whether the file has its name at this moment shows on which side of the rename or the
        // removal the flush came.
        flushes.push(
          `${kind === 'sync' ? 'the folder' : 'the text'}, ${existsSync(file) ? 'with' : 'without'} the file`,
        )
      }),
    )
    await handle.close()
    const openBefore = readdirSync('/proc/self/fd').length
    // The folder exists by now, so `makeFolder` flushes nothing and the write adds exactly two
    // entries.
    await atomicWriteJson(file, {})
    await readJson(file, 'tests')
    await removeFile(file)
    for (const spy of spies) spy.mockRestore()
    expect(flushes).toEqual(['the text, without the file', 'the folder, with the file', 'the folder, without the file'])
    expect(readdirSync('/proc/self/fd').length).toBeLessThanOrEqual(openBefore)
  },
)

test('two writes of one moment don’t share the place of what is half written', () => {
  // With equal times only the random number can tell the names apart.
  vi.spyOn(Date, 'now').mockReturnValueOnce(1).mockReturnValueOnce(1)
  expect(temporaryName('a')).not.toBe(temporaryName('a'))
})

test('a write that fails leaves the old file and nothing beside it', async () => {
  // A folder that isn't empty can't give way to a file, so the rename fails when the temporary
  // file is already written.
  await mkdir(data.path('taken.json/inner'), { recursive: true })
  await expect(atomicWriteJson(data.path('taken.json'), {})).rejects.toThrow()
  expect(await data.names()).toEqual(['taken.json', 'taken.json/inner'])
})

test('a reader tells missing, readable and unreadable apart, and only the last is worth a warning', async () => {
  const warnings: string[] = []
  // The first 21 characters are just `tests file unreadable`; the path and the error behind them
  // differ from case to case.
  const logger = { warn: (message: string, source: string) => void warnings.push(`${source}: ${message.slice(0, 21)}`) }
  await data.put('good.json', ' {"a":1}')
  await data.put('bad.json', '{not json')
  // This parses as JSON, and only `isTooDeep` turns it down.
  await data.put('deep.json', '['.repeat(2000) + ']'.repeat(2000))
  const read = (name: string) => readJson(data.path(name), 'tests', logger)
  expect(await Promise.all(['none.json', 'good.json', 'bad.json', 'deep.json', ''].map(read))).toEqual([
    { status: 'missing' },
    { status: 'ok', value: { a: 1 } },
    { status: 'corrupt' },
    { status: 'corrupt' },
    { status: 'corrupt' },
  ])
  expect(warnings).toEqual(Array(3).fill('tests: tests file unreadable'))
})

test('an id can never become a path or the index', () => {
  const ids = ['100', 'zmbx-agent-1', '__zmbx_home_agent__', '..', 'x'.repeat(200)]
  const others = ['', 'index', 'INDEX', '../x', 'a b', 'a\\b', 'a\n', 'é', 'x'.repeat(201)]
  expect([...ids, ...others].filter(isSafeFileId)).toEqual(ids)
})

test('only record files are listed', async () => {
  for (const name of ['index.json', 'b.json', 'a.json', 'notes.txt', 'a b.json', 'a.json.7.1700000000000.tmp']) {
    await data.put(`records/${name}`, '{}')
  }
  expect(await listFileIds(data.path('records'))).toEqual(['a', 'b'])
  expect(await listFileIds(data.path('none'))).toEqual([])
})

test('jobs of one key run in turn, also behind a failed one, and leave nothing behind', async () => {
  const chains = makeWriteChains()
  const order: string[] = []
  // The gate holds the first job of `a` open, so the second has to queue while `b` runs to its
  // end.
  const { promise: gate, resolve: open } = Promise.withResolvers<void>()
  const failed = chains.serialize('a', async () => {
    await gate
    order.push('first')
    throw new Error('disk full')
  })
  const next = chains.serialize('a', async () => order.push('second'))
  await chains.serialize('b', async () => order.push('other key'))
  // Two jobs of `a` share one entry, its latest tail, and `b` has already removed its own.
  expect(chains.size).toBe(1)
  open()
  await expect(failed).rejects.toThrow('disk full')
  await next
  expect({ order, size: chains.size }).toEqual({ order: ['other key', 'first', 'second'], size: 0 })
})
