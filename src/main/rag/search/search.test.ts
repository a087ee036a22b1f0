/*
 * Drives `createSearch` from a question to its passages, with embeddings fetched over HTTP and
 * kept in a temporary folder for each test. One fake llama server is shared and remembers its
 * requests, so tests that look at them first note how many there were. Where a test needs certain
 * vectors, an error or silence, it starts a server of its own with `listen` and passes the address
 * in the inquiry.
 */
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { startLlamaServer, type RunningLlamaServer } from '../../../../tests/fakes/llama-server/start.ts'
import { temporaryFolder, writeTree } from '../../../../tests/fakes/tree.ts'
import type { EmbedInquiry, IndexedDocument } from '../../../common/types/rag.ts'
import { createSearch } from './search.ts'

let server: RunningLlamaServer
beforeAll(async () => void (server = await startLlamaServer({}, ['--embedding'])))
afterAll(() => server.stop())

/** Texts with more common words are closer to each other. */
const document = (hash: string, ...texts: string[]): IndexedDocument => ({
  filename: hash,
  filepath: `/${hash}`,
  type: 'txt',
  hash,
  isChecked: true,
  splitDB: texts.map((pageContent) => ({ pageContent, metadata: { source: `/${hash}` } })),
})
/**
 * A function, because the address of the shared server isn't known before `beforeAll` has run.
 * `more` comes last, so that it can replace any default, the address included.
 */
const inquiry = (ragList: IndexedDocument[], more: Partial<EmbedInquiry> = {}): EmbedInquiry => ({
  prompt: 'cold blue winter ice',
  ragList,
  backendBaseUrl: server.baseUrl,
  embeddingModel: 'maker/model',
  useGroupRetrieval: false,
  ...more,
})
const textsOf = (chunks: { pageContent: string }[]) => chunks.map(({ pageContent }) => pageContent)

/**
 * The last chunk of each document is the default prompt word for word, so both hold a perfect
 * match.
 */
const one = document('one', 'cold blue night', 'warm red summer sun', 'cold blue winter ice')
const other = document('other', 'cold blue winter night', 'cold blue winter ice')

test('the best chunks of all documents come first, each once and with its neighbours', async () => {
  const search = createSearch(temporaryFolder())
  // No chunk stands in two passages of a document: `warm red summer sun` goes to the perfect match
  // behind it, so `cold blue night` comes alone. `maxResults` counts the joined passages, not
  // their chunks.
  const best = [
    'warm red summer sun\ncold blue winter ice',
    'cold blue winter night\ncold blue winter ice',
    'cold blue night',
  ]
  expect(textsOf(await search(inquiry([one, other])))).toEqual(best)
  expect(textsOf(await search(inquiry([one, other], { maxResults: 2 })))).toEqual(best.slice(0, 2))
})

/** Between two chunks that are looked for, so that none is the other's neighbour. */
const filler = Array.from({ length: 9 }, (_, line) => `${line}`)

// Each row has a question and the chunk it must find. `And then?` names nothing itself, so the
// words have to come from the previous question, while in the third row that question mustn't push
// the new topic out. Plain lower case turns the dotted capital of `KİRA` into an i with an extra
// combining dot, which doesn't equal the i of `Kira`.
test.each<[string, Partial<EmbedInquiry>, string]>([
  ['a code that means nothing to the model', { prompt: 'What does E24 mean?' }, 'E24 the drain'],
  ['what a follow-up leaves out', { prompt: 'And then?', previousPrompt: 'How hot is Intensive?' }, 'Intensive 70'],
  [
    'a new topic after another',
    { prompt: 'What does E24 mean?', previousPrompt: 'How hot is Intensive?' },
    'E24 the drain',
  ],
  ['a heading in Turkish capitals', { prompt: 'Kira ne kadar?' }, 'KİRA 900'],
  ['a question behind a long text', { prompt: `${'Intensive '.repeat(5000)}\nWhat does E24 mean?` }, 'E24 the drain'],
])('%s is found by its words', async (_, question, expected) => {
  const longest: number[] = []
  const backendBaseUrl = await listen(async (request, response) => {
    const { input } = (await json(request)) as { input: string[] }
    longest.push(...input.map((text) => text.length))
    // All texts get the same vector, so similarity can't tell the chunks apart and the words have
    // to decide.
    response.end(JSON.stringify({ data: input.map((_text, index) => ({ index, embedding: [1, 0] })) }))
  })
  const manual = document(
    'manual',
    'About',
    ...filler,
    'Intensive 70',
    ...filler,
    'E24 the drain',
    ...filler,
    'KİRA 900',
    ...filler,
  )
  const passages = await createSearch(temporaryFolder())(inquiry([manual], { ...question, backendBaseUrl }))
  expect(textsOf(passages).join('\n')).toContain(expected)
  // The prompt of the last row has some 50,000 letters and this server refuses nothing, so the
  // question must be shortened before it is sent.
  expect(Math.max(...longest)).toBeLessThan(2048)
})

test('what fits best is handed over, also beside papers that answer everything else', async () => {
  // Boats are tested before taxes, so `tax on boats` points away from the question: their
  // similarity is 0.96 / 1.04, about 0.92, against 0.98 for each cake. By vectors the expected
  // chunk comes last, and just its word speaks for it.
  const direction = (text: string) => (/sea|boat/.test(text) ? 0.2 : /tax/.test(text) ? -0.2 : 0)
  const backendBaseUrl = await listen(async (request, response) => {
    const { input } = (await json(request)) as { input: string[] }
    response.end(JSON.stringify({ data: input.map((text, index) => ({ index, embedding: [1, direction(text)] })) }))
  })
  const search = createSearch(temporaryFolder())
  const recipes = document('recipes', ...Array.from({ length: 9 }, (_, line) => `cake ${line}`), 'tax on boats')
  const found = await search(inquiry([recipes], { prompt: 'When are taxes due?', backendBaseUrl }))
  expect(textsOf(found).join()).toContain('tax on boats')
})

test('of many files that are alike, the one with the number that was asked for is handed over', async () => {
  const backendBaseUrl = await listen(async (request, response) => {
    const { input } = (await json(request)) as { input: string[] }
    // The prompt doesn't begin with `File` and a number, so its distance is 0, like that of file
    // 0. File 59 is the farthest of the 60, with a similarity of about 0.86.
    const distance = (text: string) => Number(/^File (\d+)/.exec(text)?.[1] ?? 0) / 100
    response.end(JSON.stringify({ data: input.map((text, index) => ({ index, embedding: [1, distance(text)] })) }))
  })
  const files = Array.from({ length: 60 }, (_, number) => document(`${number}`, `File ${number} is in order`))
  const prompt = 'Is file 59 in order?'
  const found = await createSearch(temporaryFolder())(inquiry(files, { prompt, backendBaseUrl }))
  expect(textsOf(found)).toContain('File 59 is in order')
})

test('a question about a whole document gets its beginning', async () => {
  const book = document('book', 'Rules of the house', ...filler, 'cold blue winter ice', ...filler)
  const passages = textsOf(await createSearch(temporaryFolder())(inquiry([book])))
  // The best chunk is number 10, between the end of one filler and the start of the next, hence
  // `8` and `0`. The beginning follows with its own neighbour, though it shares no word with the
  // question.
  expect(passages.slice(0, 2)).toEqual(['8\ncold blue winter ice\n0', 'Rules of the house\n0'])
})

test('by groups each document has its say, in an order that stays', async () => {
  const search = createSearch(temporaryFolder())
  const found = await search(inquiry([one, other], { useGroupRetrieval: true, perDocResults: 2 }))
  // `cold blue winter ice` is in both documents but is handed over once. The chunks come without
  // neighbours and not by score, or the perfect match would be first.
  expect(textsOf(found)).toEqual(['cold blue night', 'cold blue winter ice', 'cold blue winter night'])
})

// `other` has two chunks. A count of 3 says that the groups were built from others, so `findGroup`
// finds none and the best chunk comes alone.
test.each([
  [
    'the whole group of the best chunk',
    2,
    [
      {
        pageContent: 'cold blue winter night\n\ncold blue winter ice',
        metadata: { source: '/other', groupId: 'g', startChunkIdx: 0, endChunkIdx: 1 },
      },
    ],
  ],
  ['no group of other chunks', 3, [other.splitDB[1]]],
])('a grouped document answers with %s', async (_, chunkCount, answer) => {
  const search = createSearch(temporaryFolder())
  // Size, overlap and token limit must equal the constants that `findGroup` compares with;
  // otherwise the group would be ignored in the first row too.
  const grouped: IndexedDocument = {
    ...other,
    mergedGroups: [{ groupId: 'g', startChunkIdx: 0, endChunkIdx: 1 }],
    mergedGroupsMeta: { chunkSize: 512, chunkOverlap: 64, maxTokensPerGroup: 13_000, chunkCount },
  }
  expect(await search(inquiry([grouped], { useGroupRetrieval: true, perDocResults: 1 }))).toEqual(answer)
})

test('no text is embedded twice: not in one document, nor in two searches at once, nor after a restart', async () => {
  const folder = temporaryFolder()
  const before = (await server.requests()).length
  const search = createSearch(folder)
  const twice = document('twice', 'ice', 'ice', 'snow')
  // The second search joins the reading that the first began, and within it the two equal texts
  // are sent once.
  await Promise.all([search(inquiry([twice])), search(inquiry([twice]))])
  // This is another document, so nothing in memory helps: `snow` has to come from the cache, and
  // `rain` alone is new.
  await search(inquiry([document('changed', 'snow', 'rain')]))
  await createSearch(folder)(inquiry([twice]))

  const inputs = (await server.requests()).slice(before).flatMap(({ body }) => body.input)
  // The prompt is left out, as it is a text of its own beside those of the documents.
  expect(inputs.filter((text) => text !== 'cold blue winter ice')).toEqual(['ice', 'snow', 'rain'])
  expect((await server.requests()).at(-1)?.body.model).toBe('maker---model')
})

/**
 * Port 0 lets the system choose a free one, so the address can be read only once the server
 * listens. Call it within a test, whose end closes the server.
 */
async function listen(answer: RequestListener): Promise<string> {
  const listening = createServer(answer).listen(0, '127.0.0.1')
  onTestFinished(() => void listening.close())
  await once(listening, 'listening')
  return `http://127.0.0.1:${(listening.address() as AddressInfo).port}`
}

test('a question to a server that hangs is given up', async () => {
  const limit = new AbortController()
  // The first time limit asked for is one the test controls, so nobody has to wait for a real one.
  // The server ends it when the request arrives and never answers; an ended signal is what makes
  // `embed` say "doesn't answer" instead of "can't be reached".
  vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(limit.signal)
  const backendBaseUrl = await listen(() => limit.abort())
  await expect(createSearch(temporaryFolder())(inquiry([one], { backendBaseUrl }))).rejects.toThrow(
    `The embedding server at ${backendBaseUrl} doesn't answer.`,
  )
})

test('a document whose texts a server refused is searched as soon as it takes them', async () => {
  let isBusy = true
  const backendBaseUrl = await listen(async (request, response) => {
    const { input } = (await json(request)) as { input: string[] }
    // `includes` compares whole texts here, so the question, which merely ends in `ice`, is
    // answered. `busy` doesn't sound like a text that is too long, so `embed` throws instead of
    // halving.
    if (isBusy && input.includes('ice')) response.writeHead(500).end('{"error":{"message":"busy"}}')
    else response.end(JSON.stringify({ data: input.map((_, index) => ({ index, embedding: [1, 0] })) }))
  })
  const search = createSearch(temporaryFolder())
  const ask = () => search(inquiry([document('cold', 'ice')], { backendBaseUrl }))
  await expect(ask()).rejects.toThrow('busy')
  isBusy = false
  // Hash and path are the same as before, so the document is known with its failed reading, which
  // must be replaced by a new one.
  expect(textsOf(await ask())).toEqual(['ice'])
})

test('documents can be searched where no vector can be kept', async () => {
  // No folder can be made below a plain file, so opening the cache fails, and all texts are taken
  // as missing.
  const folder = join(writeTree(temporaryFolder(), { file: '' }), 'file', 'cache')
  expect(textsOf(await createSearch(folder)(inquiry([other])))).toEqual([
    'cold blue winter night\ncold blue winter ice',
  ])
})

test('vectors are kept again as soon as nothing is in their way', async () => {
  const root = writeTree(temporaryFolder(), { file: '' })
  const folder = join(root, 'file', 'cache')
  const search = createSearch(folder)
  await search(inquiry([other]))
  rmSync(join(root, 'file'))
  // A failed opening isn't remembered, so this search tries again. It needs another document,
  // because the vectors of `other` are already in memory and wouldn't be written.
  await search(inquiry([one]))
  const before = (await server.requests()).length
  await createSearch(folder)(inquiry([one]))
  // The one request is for the question; the vectors of the chunks come from the disk.
  expect((await server.requests()).length - before).toBe(1)
})

test('a document is read only while somebody waits for it, and those of a question go first', async () => {
  const read: string[] = []
  const backendBaseUrl = await listen(async (request, response) => {
    const { input } = (await json(request)) as { input: string[] }
    // Questions are sent as a single text, so a longer input is a batch of chunks. With 32 chunks
    // to a page, each page is one request.
    if (input.length > 1) read.push(input[0]!.split(' ')[0]!)
    response.end(JSON.stringify({ data: input.map((_text, index) => ({ index, embedding: [1, 0] })) }))
  })
  const book = (name: string, pages: number) =>
    document(name, ...Array.from({ length: 32 * pages }, (_, page) => `${name} ${page}`))
  const search = createSearch(temporaryFolder())
  const stop = new AbortController()
  const told: number[] = []
  const early = search(inquiry([book('log', 1000)], { backendBaseUrl }), { isEarly: true, signal: stop.signal })
  await expect.poll(() => read.length).toBeGreaterThan(0)
  const before = read.length
  // While this question waits, the early reading pauses before its next batch. Its 1000 pages
  // don't count in the progress told here: 9 pages of 32 chunks are 288.
  await search(inquiry([book('policy', 9)], { backendBaseUrl }), { onRead: ({ total }) => void told.push(total) })
  // One request of the other was on its way.
  const during = read.slice(before, read.lastIndexOf('policy') + 1).filter((name) => name === 'log')
  stop.abort()
  await expect(early).rejects.toThrow()
  // `read` may still grow, so its length is noted now. Below, one more place is skipped, since a
  // request sent before the stop may arrive late.
  const { length } = read
  await search(inquiry([book('letter', 2)], { backendBaseUrl }))
  expect([during.length < 3, new Set(told), read.slice(length + 1).includes('log')]).toEqual([
    true,
    new Set([288]),
    false,
  ])
})

test('whoever waits hears how far all new documents are together', async () => {
  const search = createSearch(temporaryFolder())
  const notes = (name: string, count: number) =>
    document(name, ...Array.from({ length: count }, (_, page) => `${name} ${page}`))
  const known = notes('known', 100)
  await search(inquiry([known]))
  const told: string[] = []
  await search(inquiry([notes('short', 10), known, notes('long', 40)]), {
    onRead: ({ read, total }) => void told.push(`${read} of ${total}`),
  })
  // The total starts at 150 and loses the 100 chunks of `known`, which comes first because it
  // needs no reading. Then `short` adds 10, and `long` adds a batch of 32 and the remaining 8.
  expect(told).toEqual(['10 of 50', '42 of 50', '50 of 50'])
})
