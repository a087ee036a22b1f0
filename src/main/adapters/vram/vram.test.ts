/*
 * Checks the shape, weight and projector size reported for a model, first from files in a local
 * folder, then from a hub. The same few encoded heads serve both halves; where the shape stands in
 * them and how long they are decides whether the first 1 MiB is enough. Local cases write the
 * bytes into a temporary folder and read them back. Hub cases start a fake server that records
 * what it is asked, so they check the cost of an answer as well as the answer. There, a new reader
 * learns what an earlier one found only through the cache file.
 */
import { readFileSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startGgufHub, type HubFile } from '../../../../tests/fakes/ggufHub.ts'
import { temporaryFolder, writeTree } from '../../../../tests/fakes/tree.ts'
import { encodeGgufMetadata, type EncodeValue } from '../../../common/lib/vram/ggufWriter.ts'
import { MIB } from '../../../common/lib/vram/units.ts'
import { readGgufMetadataFromFile } from './ggufFile.ts'
import { readLlamaCppVramInputs } from './localInputs.ts'
import { createRemoteInputs, resolveUrl } from './remoteInputs.ts'

/**
 * A list, since the order of the pairs is their order in the file, and that alone decides what a
 * short first read can see.
 */
type Pairs = [string, EncodeValue][]

const shape: Pairs = [
  ['general.architecture', { type: 'string', value: 'llama' }],
  ['llama.block_count', { type: 'u32', value: 28 }],
  ['llama.embedding_length', { type: 'u32', value: 2048 }],
  ['llama.attention.head_count', { type: 'u32', value: 16 }],
]
const arch = { architecture: 'llama', blockCount: 28, embeddingLength: 2048, headCount: 16 }
/**
 * Each word has 11 letters behind an 8-byte length, so the list takes 140,000 × 19 = 2,660,000
 * bytes: more than the first piece of 1 MiB, less than the 4 MiB at which the second ends.
 */
const vocabulary: Pairs = [
  [
    'tokenizer.ggml.tokens',
    {
      type: 'string[]',
      value: Array.from({ length: 140_000 }, (_, index) => `word ${index}`.padEnd(11)),
    },
  ],
]
const small = encodeGgufMetadata(shape)
/** The vocabulary alone is longer than the first piece that is read. */
const large = encodeGgufMetadata([['llama.vocab_size', { type: 'u32', value: 128256 }], ...shape, ...vocabulary])
/**
 * The first MiB ends within the vocabulary, before any number of the shape, so readers have to go
 * on.
 */
const vocabularyFirst = encodeGgufMetadata([...vocabulary, ...shape])

/**
 * The tree is laid out first because writeFileSync creates no missing folders; the real bytes then
 * replace the contents.
 */
function modelFolder(files: Record<string, Uint8Array>): string {
  const folder = writeTree(temporaryFolder(), Object.fromEntries(Object.keys(files).map((name) => [name, ''])))
  for (const [name, bytes] of Object.entries(files)) writeFileSync(join(folder, name), bytes)
  return folder
}

const bytes = (length: number) => new Uint8Array(length)
/**
 * A head followed by 1000 bytes that are no metadata: they count towards the weight, which is the
 * size of the whole file.
 */
const shard = Buffer.concat([small, bytes(1000)])

// Each row gives the files, the name asked for and the answer. In the split model the weight is
// the first shard plus 500, so the two 9-byte files with similar names must not be added.
test.each<[string, Record<string, Uint8Array>, string, unknown]>([
  [
    'where a download put it',
    { 'owner---repo/model.gguf': small },
    'owner/repo/model.gguf',
    { arch, weightsBytes: small.length, mmprojBytes: 0 },
  ],
  [
    'under another spelling',
    { 'Owner---repo---weights.gguf': small },
    'owner/repo/weights.gguf',
    { arch, weightsBytes: small.length, mmprojBytes: 0 },
  ],
  [
    'that the user added',
    { 'own/model.gguf': small },
    'own/model.gguf',
    { arch, weightsBytes: small.length, mmprojBytes: 0 },
  ],
  [
    'in parts, with its projector',
    {
      'o---r/m-00001-of-00002.gguf': shard,
      'o---r/m-00002-of-00002.gguf': bytes(500),
      'o---r/mmproj-f16.gguf': bytes(70),
      // Not parts of it.
      'o---r/m-00001-of-00003.gguf': bytes(9),
      'o---r/m-instruct-00002-of-00002.gguf': bytes(9),
    },
    'o/r/m-00001-of-00002.gguf',
    { arch, weightsBytes: shard.length + 500, mmprojBytes: 70 },
  ],
  [
    'in a folder below its projector',
    { 'o---r/Q4/m.gguf': small, 'o---r/mmproj-f16.gguf': bytes(70), 'mmproj-f16.gguf': bytes(9) },
    'o/r/Q4/m.gguf',
    { arch, weightsBytes: small.length, mmprojBytes: 70 },
  ],
  [
    'with a projector that is called after it',
    { 'o---r/gemma_q4_0-it.gguf': small, 'o---r/gemma-it-mmproj.gguf': bytes(70) },
    'o/r/gemma_q4_0-it.gguf',
    { arch, weightsBytes: small.length, mmprojBytes: 70 },
  ],
  [
    'whose shape stands behind its vocabulary',
    { 'o---r/m.gguf': vocabularyFirst },
    'o/r/m.gguf',
    {
      arch: { ...arch, vocabSize: 140_000 },
      weightsBytes: vocabularyFirst.length,
      mmprojBytes: 0,
    },
  ],
  ["that isn't there", { 'o---r/m.gguf': small }, 'o/r/other.gguf', undefined],
  ['outside the folder', { 'o---r/m.gguf': small }, 'o/r/../../o---r/m.gguf', undefined],
])('reads a model %s', async (_name, files, model, inputs) => {
  expect(await readLlamaCppVramInputs(modelFolder(files), model)).toEqual(inputs)
})

// The empty folder is turned down before any search; the other one is searched and yields no
// match.
test('no folder holds no model', async () => {
  expect([
    await readLlamaCppVramInputs('', 'o/r/m.gguf'),
    await readLlamaCppVramInputs('/nowhere', 'o/r/m.gguf'),
  ]).toEqual([undefined, undefined])
})

test('a file is read up to a limit, and says when it ends too early', async () => {
  const folder = modelFolder({ 'o---r/m.gguf': large })
  const path = join(folder, 'o---r/m.gguf')
  // The vocabulary's size is known although the read stops inside the word list, because large
  // states it in its first pair.
  expect(readGgufMetadataFromFile(path, { limit: MIB, allowTruncated: true })).toMatchObject({
    truncated: true,
    vocabSize: 128256,
  })
  expect(readGgufMetadataFromFile(path)).toMatchObject({ truncated: false, vocabSize: 128256 })
  // One missing byte is enough. The first read allows an early end, so the error comes from the
  // second, which doesn't.
  truncateSync(path, large.length - 1)
  await expect(readLlamaCppVramInputs(folder, 'o/r/m.gguf')).rejects.toThrow('Unexpected EOF in GGUF header')
})

/**
 * 4,294,967,296 bytes, one more than 32 bits can count. The hub is given this size apart from the
 * few bytes of the front.
 */
const FOUR_GB = 4 * 1024 * MIB

/**
 * Each call of start makes a reader with nothing in memory, as after a restart, on the same cache
 * file. The slash added to the endpoint has to be dropped again when addresses are built.
 */
async function openHub(
  files: Record<string, HubFile>,
  cachePath = join(temporaryFolder(), 'cache.json'),
  token?: string,
) {
  const hub = await startGgufHub(files)
  const start = () =>
    createRemoteInputs({ endpoint: () => `${hub.endpoint}/`, cachePath, token }).readRemoteLlamaCppVramInputs
  return { hub, cachePath, start, read: start() }
}

test('a model on the hub is read from the front of its file, once for everybody and for good', async () => {
  const { hub, cachePath, start, read } = await openHub({
    'o/r/m.gguf': { size: FOUR_GB, front: small, linked: true },
    'o/r/mmproj-BF16.gguf': { size: 921_704_928, linked: true },
  })
  const model = { name: 'o/r/m.gguf', mmproj: 'o/r/mmproj-BF16.gguf' }
  const inputs = { arch, weightsBytes: FOUR_GB, mmprojBytes: 921_704_928 }
  // Both questions are under way together and share one GET. The one without a projector gets 0
  // and stores it, but the other's size must be what remains in the cache.
  expect(await Promise.all([read(model), read({ name: model.name })])).toEqual([inputs, { ...inputs, mmprojBytes: 0 }])
  expect(hub.requests).toEqual(['GET /o/r/resolve/main/m.gguf 0-1048575', 'HEAD /o/r/resolve/main/mmproj-BF16.gguf'])
  expect([...hub.authorizations]).toEqual([undefined])

  expect(await read(model)).toEqual(inputs)
  // A new reader has only the file to go by, and the count below stays at 2.
  expect(await start()(model)).toEqual(inputs)
  expect(hub.requests.length).toBe(2)
  expect(JSON.parse(readFileSync(cachePath, 'utf8'))).toEqual({ version: 1, models: { 'o/r/m.gguf': inputs } })
})

test('a longer head is continued where the last piece ended', async () => {
  const { hub, read } = await openHub({ 'o/r/m.gguf': { size: FOUR_GB, front: vocabularyFirst } }, undefined, 'secret')
  expect(await read({ name: 'o/r/m.gguf' })).toMatchObject({ arch: { ...arch, vocabSize: 140_000 } })
  // The second range starts at 1,048,576, the number of bytes already held; the joined bytes are
  // then parsed again from their beginning.
  expect(hub.requests).toEqual([
    'GET /o/r/resolve/main/m.gguf 0-1048575',
    'GET /o/r/resolve/main/m.gguf 1048576-4194303',
  ])
  expect([...hub.authorizations]).toEqual(['Bearer secret'])
})

test('no more than 16 MiB of a head without an end', async () => {
  // The last nine bytes are the string's 8-byte length and its single letter. Lengths are
  // little-endian, so a 1 in the fourth byte means 1 × 2^24 = 16,777,216.
  const endless = encodeGgufMetadata([['general.description', { type: 'string', value: 'a' }]])
  // Says that it is 16 MiB long.
  endless.set([0, 0, 0, 1], endless.length - 9)
  const { hub, read } = await openHub({ 'o/r/m.gguf': { size: FOUR_GB, front: endless } })
  expect(await read({ name: 'o/r/m.gguf' })).toBeUndefined()
  // The three pieces are 1, 3 and 12 MiB, together 16.
  expect([hub.requests.length, hub.sent()]).toEqual([3, 16 * MIB])
})

// The first two fail on the status, as only a 206 is accepted, and their bodies are cancelled. The
// third delivers its piece, but that doesn't parse as GGUF.
test.each<[string, HubFile]>([
  ['sends the whole model', { size: FOUR_GB, front: small, ignoresRanges: true }],
  ['refuses', { size: FOUR_GB, status: 401 }],
  ['has something else', { size: FOUR_GB, front: Buffer.from('<html>') }],
])('a hub that %s is left alone', async (_name, file) => {
  const { hub, read } = await openHub({ 'o/r/m.gguf': file })
  expect(await read({ name: 'o/r/m.gguf' })).toBeUndefined()
  expect(hub.requests.length).toBe(1)
  expect(hub.sent()).toBeLessThan(16 * MIB)
})

test('a model in parts weighs what all of them weigh, and nothing when one has no size', async () => {
  const parts = (last?: HubFile) => ({
    'o/r/Q4/m-00001-of-00003.gguf': { size: 1000, front: small },
    'o/r/Q4/m-00002-of-00003.gguf': { size: 20 },
    ...(last && { 'o/r/Q4/m-00003-of-00003.gguf': last }),
  })
  const name = 'o/r/Q4/m-00001-of-00003.gguf'
  const whole = await openHub(parts({ size: 3 }))
  // 1000 + 20 + 3; the named shard's size comes from the GET, so only the other two need a HEAD.
  expect(await whole.read({ name })).toMatchObject({ weightsBytes: 1023 })
  expect(whole.hub.requests.slice(1)).toEqual([
    'HEAD /o/r/resolve/main/Q4/m-00002-of-00003.gguf',
    'HEAD /o/r/resolve/main/Q4/m-00003-of-00003.gguf',
  ])
  // Without the third shard the answer is nothing, not 1020. The head was read successfully and
  // stays in memory, so one GET serves both tries.
  const torn = await openHub(parts())
  expect(await torn.read({ name })).toBeUndefined()
  // The next try asks for the sizes alone.
  expect(await torn.read({ name })).toBeUndefined()
  expect(torn.hub.requests.filter((request) => request.startsWith('GET'))).toHaveLength(1)
})

// A stored 0 doesn't satisfy a question that names a projector. The weights come from the cache
// then, and the 7 found later also reaches those who name none.
test('a projector without a size is asked for again', async () => {
  const files: Record<string, HubFile> = { 'o/r/m.gguf': { size: 1000, front: small } }
  const { hub, read } = await openHub(files)
  const model = { name: 'o/r/m.gguf', mmproj: 'o/r/p.gguf' }
  expect(await read(model)).toMatchObject({ mmprojBytes: 0 })
  files['o/r/p.gguf'] = { size: 7 }
  expect([await read(model), await read({ name: model.name })]).toMatchObject([{ mmprojBytes: 7 }, { mmprojBytes: 7 }])
  expect(hub.requests.filter((request) => request.startsWith('GET'))).toHaveLength(1)
})

// Another version or broken JSON empties the whole cache, while an entry without its sizes is
// dropped alone. In each case the model is fetched again.
test.each([
  ['{"version":2,"models":{"o/r/m.gguf":{}}}'],
  ['{"version":1,"models":{"o/r/m.gguf":{"arch":{}}}}'],
  ['{"vers'],
])('a cache that holds %s is written anew', async (text) => {
  const cachePath = join(temporaryFolder(), 'cache.json')
  writeFileSync(cachePath, text)
  const { read } = await openHub({ 'o/r/m.gguf': { size: 1000, front: small } }, cachePath)
  const inputs = await read({ name: 'o/r/m.gguf' })
  expect(JSON.parse(readFileSync(cachePath, 'utf8'))).toEqual({ version: 1, models: { 'o/r/m.gguf': inputs } })
})

test('what an older release kept of a model gets the windows that it did not know', async () => {
  const cachePath = join(temporaryFolder(), 'cache.json')
  const kept = { architecture: 'gpt-oss', blockCount: 4, slidingWindow: 128 }
  const models = { 'o/r/m.gguf': { arch: kept, weightsBytes: 1000, mmprojBytes: 0 } }
  writeFileSync(cachePath, JSON.stringify({ version: 1, models }))
  // The hub has no files, so the answer can only come from the cache. Four blocks give a pattern
  // of four entries, filled in while the file is read.
  const { read } = await openHub({}, cachePath)
  expect((await read({ name: 'o/r/m.gguf' }))?.arch).toEqual({
    ...kept,
    slidingWindowPattern: [true, false, true, false],
  })
})

// Segments are encoded one at a time, so their slashes survive while a space, ? and # don't.
// Encoding leaves dots as they are, which is why a name with ".." has to be refused.
test.each([
  ['owner/repo/sub/dir/model.gguf', 'https://hub/owner/repo/resolve/main/sub/dir/model.gguf'],
  ['owner/repo/a b?#.gguf', 'https://hub/owner/repo/resolve/main/a%20b%3F%23.gguf'],
  ['owner/repo', undefined],
  ['owner/../../x/m.gguf', undefined],
  ['owner//m.gguf', undefined],
])('the address of %s', (name, url) => {
  expect(resolveUrl('https://hub//', name)).toBe(url)
})
