/*
 * Pins the memory estimate to exact bytes, from the head of a model file to the total. Hand-made
 * model shapes go straight into the cache and total estimates, while other shapes are first
 * written as GGUF bytes and parsed back, so that the reading is tested too. The shapes build on
 * one another by spreading, so a change to one moves the expected numbers of those made from it.
 */
import { expect, test } from 'vitest'
import type { GgufArch } from '../../types/models.ts'
import { estimateComputeBufferBytes, estimateLlamaCppVram } from './estimate.ts'
import { parseGgufMetadataBytes } from './gguf.ts'
import { encodeGgufMetadata, type EncodeValue } from './ggufWriter.ts'
import { kvBytesPerElem, kvEstimate, mtpDraftKvBytes, padKvCells, type LlamaCppRuntime } from './kvCache.ts'
import { archFromMetadata, canEstimateKv } from './modelArch.ts'
import { GIB } from './units.ts'

const context = { contextSize: 32768 }

/**
 * Every fourth of the 32 layers keeps keys and values. Such a layer takes 32768 cells * 4 heads *
 * (256 + 256) * 2 bytes = 128 MiB, so the 8 of them take 1 GiB; the recurrent state comes on top.
 */
const hybrid: GgufArch = {
  architecture: 'qwen35',
  blockCount: 32,
  embeddingLength: 4096,
  vocabSize: 248320,
  headCount: 16,
  headCountKv: 4,
  keyLength: 256,
  valueLength: 256,
  fullAttentionInterval: 4,
  ssmInnerSize: 4096,
  ssmStateSize: 128,
  ssmGroupCount: 16,
  ssmConvKernel: 4,
}
const largeHybrid: GgufArch = {
  ...hybrid,
  blockCount: 64,
  embeddingLength: 5120,
  headCount: 24,
  ssmInnerSize: 6144,
}
/**
 * The 65th block is the prediction head, which the plain cache must not count: the result equals
 * that of 64 blocks.
 */
const predicting: GgufArch = { ...largeHybrid, blockCount: 65, nextnPredictLayers: 1 }
/**
 * A cell holds 512 + 64 = 576 numbers, whatever the number of heads: 60 layers * 32768 cells * 576
 * * 2 bytes = 2264924160.
 */
const latent: GgufArch = {
  architecture: 'deepseek2',
  blockCount: 60,
  headCount: 128,
  headCountKv: 1,
  kvLoraRank: 512,
  keyLength: 576,
  keyLengthMla: 64,
}
/**
 * True marks a layer with a window, so layers 6, 12 and 18 see everything. A cell takes 2 heads *
 * 512 * 2 = 2048 bytes, and a windowed layer keeps 1024 cells: its window of 512 and a batch of
 * 512.
 */
const windowed: GgufArch = {
  architecture: 'gemma3',
  blockCount: 18,
  headCountKv: 2,
  keyLength: 256,
  valueLength: 256,
  slidingWindow: 512,
  slidingWindowPattern: Array.from({ length: 18 }, (_, layer) => (layer + 1) % 6 !== 0),
}
/**
 * Only the third layer has a cache. Its heads are 1024 / 16 = 64 wide, as no width is stated.
 */
const byLayer: GgufArch = {
  blockCount: 4,
  embeddingLength: 1024,
  headCount: 16,
  headCountKv: 16,
  headCountKvByLayer: [0, 0, 16, 0],
}
/**
 * Taken apart only to leave out the two fields; the other state-space figures remain, and still
 * all 32 layers count as attention.
 */
const { ssmInnerSize: _inner, fullAttentionInterval: _interval, ...dense } = hybrid

// Two sequences in one cache share the batch, 2 * 512 + 512 = 1536 cells, but with a cache each
// they need 2 * 1024. A list of heads may be shorter than the model: after [1, 0, 0] the remaining
// 57 layers still count, which makes 58. In q8_0, 32 values take 34 bytes instead of 64; without
// flash attention only the keys shrink.
test.each<[string, GgufArch, Partial<LlamaCppRuntime>, string, number]>([
  ['a hybrid', hybrid, {}, 'hybrid', 1126432768],
  ['the same without state-space layers', dense, {}, 'gqa', 4294967296],
  ['a larger hybrid', largeHybrid, {}, 'hybrid', 2147483648 + 156893184],
  ['whose prediction head is a block more', predicting, {}, 'hybrid', 2147483648 + 156893184],
  ['latent attention', latent, {}, 'mla', 2264924160],
  [
    'latent attention without stated widths',
    { ...latent, keyLength: undefined, keyLengthMla: undefined },
    {},
    'mla',
    2264924160,
  ],
  ['latent attention in some layers', { ...latent, headCountKvByLayer: [1, 0, 0] }, {}, 'mla', (2264924160 / 60) * 58],
  [
    'latent attention in an older file, whose heads keep keys and values',
    { ...latent, blockCount: 27, headCountKv: 16, keyLength: 192, valueLength: 128 },
    {},
    'gqa',
    27 * 32768 * 16 * (192 + 128) * 2,
  ],
  ['sliding windows', windowed, {}, 'swa', 232783872],
  ['windows kept full', windowed, { swaFull: true }, 'swa', 18 * 32768 * 2048],
  [
    'windows without a pattern',
    { ...windowed, slidingWindowPattern: undefined },
    {},
    'swa',
    (4 * 32768 + 14 * 1024) * 2048,
  ],
  [
    'narrower keys in windows',
    { ...windowed, keyLengthSwa: 128, valueLengthSwa: 128 },
    {},
    'swa',
    (3 * 32768 + 7.5 * 1024) * 2048,
  ],
  ['windows of two sequences', windowed, { nParallel: 2 }, 'swa', (3 * 32768 + 15 * 1536) * 2048],
  [
    'two sequences with a cache each',
    windowed,
    { nParallel: 2, kvUnified: false },
    'swa',
    (3 * 32768 + 15 * 2048) * 2048,
  ],
  [
    'heads of the usual width',
    { blockCount: 4, embeddingLength: 1024, headCount: 8, headCountKv: 2 },
    { contextSize: 1024 },
    'gqa',
    4194304,
  ],
  ['layers without a cache', byLayer, { contextSize: 1024 }, 'gqa', 4194304],
  ['all layers alike', { ...byLayer, headCountKvByLayer: undefined }, { contextSize: 1024 }, 'gqa', 4 * 4194304],
  ['layers that share a cache', { ...dense, sharedKvLayers: 16 }, {}, 'gqa', 4294967296 / 2],
  ['a compressed cache', dense, { cacheTypeKv: 'q8_0' }, 'gqa', (4294967296 * 34) / 64],
  [
    'values stay whole without flash attention',
    dense,
    { cacheTypeKv: 'q8_0', flashAttention: false },
    'gqa',
    (4294967296 * (34 / 32 + 2)) / 4,
  ],
  ['a context that fills no last cell', dense, { contextSize: 32767 }, 'gqa', 4294967296],
  ['an unknown number of layers', { ...dense, blockCount: undefined }, {}, 'none', 0],
  ['no context', dense, { contextSize: 0 }, 'none', 0],
])('the cache of %s', (_name, arch, runtime, path, bytes) => {
  // The row's settings come last, so that they can replace the context size.
  expect(kvEstimate(arch, { ...context, ...runtime })).toEqual({ bytes, path })
})

test('an estimate is the sum of its parts, to the byte', () => {
  // The hybrid cache of 1126432768 bytes is split here into cache and recurrent state, so that the
  // state isn't counted twice.
  expect(estimateLlamaCppVram({ ...context, arch: hybrid, weightsBytes: 6 * GIB })).toEqual({
    weightsBytes: 6442450944,
    kvCacheBytes: 1073741824,
    recurrentStateBytes: 52690944,
    computeBufferBytes: 38587596,
    mtpBytes: 0,
    totalBytes: 7607471308,
    kvPath: 'hybrid',
  })
  expect(estimateLlamaCppVram({ ...context, arch: {}, weightsBytes: 1000, mmprojBytes: 250 })).toMatchObject({
    weightsBytes: 1250,
    totalBytes: 1250,
    kvPath: 'none',
  })
  // Sequences share the context, so the cache stays the same, while each has a recurrent state of
  // its own. The compute buffer stays too, as the total leaves the number of sequences out of it.
  expect(estimateLlamaCppVram({ ...context, arch: hybrid, weightsBytes: 0, nParallel: 4 })).toMatchObject({
    kvCacheBytes: 1073741824,
    recurrentStateBytes: 4 * 52690944,
    computeBufferBytes: 38587596,
  })
  // 4 * 4096 * 512 * 4 bytes, times 1.15, cut to whole bytes. A second sequence adds 248320 * 512
  // * 4 before the factor.
  expect([estimateComputeBufferBytes(hybrid), estimateComputeBufferBytes(hybrid, { nParallel: 2 })]).toEqual([
    38587596, 623430860,
  ])
})

// One more layer of cache, 134217728, and a quarter of the 8 GiB file, 2147483648, make
// 2281701376. The projector's 5 bytes don't enter the quarter, and a model without a prediction
// head adds nothing.
test('drafting with the prediction head adds its cache and its weights, and nothing else', () => {
  const input = { ...context, arch: predicting, weightsBytes: 8 * GIB, mmprojBytes: 5 }
  const [plain, drafting] = [estimateLlamaCppVram(input), estimateLlamaCppVram({ ...input, mtp: true })]
  expect(mtpDraftKvBytes(predicting, context)).toBe(134217728)
  expect(drafting).toEqual({ ...plain, mtpBytes: 2281701376, totalBytes: plain.totalBytes + 2281701376 })
  expect(estimateLlamaCppVram({ ...input, arch: largeHybrid, mtp: true }).mtpBytes).toBe(0)
})

// Cells are rounded up to multiples of 256, and a negative number counts as none.
test.each([
  [0, 0],
  [-5, 0],
  [1, 256],
  [256, 256],
  [257, 512],
])('%d cells take %d', (cells, padded) => {
  expect(padKvCells(cells)).toBe(padded)
})

// Blanks and letter case don't matter. An unknown or missing type counts 2 bytes, like 16-bit
// floats.
test('cache types', () => {
  expect(
    [' Q8_0 ', 'f32', 'bf16', 'q5_1', 'q5_0', 'q4_1', 'q4_0', 'iq4_nl', 'new', undefined].map(kvBytesPerElem),
  ).toEqual([1.0625, 4, 2, 0.75, 0.6875, 0.625, 0.5625, 0.5625, 2, 2])
})

/**
 * Goes through real bytes, so the writer, the parser and the reading of fields have to agree. Keys
 * get the architecture as their prefix.
 */
function archOf(architecture: string, shape: Record<string, EncodeValue>): GgufArch {
  return archFromMetadata(
    parseGgufMetadataBytes(
      encodeGgufMetadata([
        ['general.architecture', { type: 'string', value: architecture }],
        ...Object.entries(shape).map(([key, value]): [string, EncodeValue] => [`${architecture}.${key}`, value]),
      ]),
    ),
  )
}

const u32 = (value: number): EncodeValue => ({ type: 'u32', value })
const sixth = [true, true, true, true, true, false]
const windows = { block_count: u32(6), 'attention.sliding_window': u32(512) }

// A single number is a period: 6 means five windowed layers and then a full one. The name
// "constructor" is one that plain objects inherit, so a careless lookup by architecture would find
// something. A block count of 4e9 fits the file's number type, but must not lead to a list of that
// length.
test.each<[string, GgufArch, GgufArch]>([
  [
    'how often a layer sees everything',
    archOf('gemma3', { ...windows, 'attention.sliding_window_pattern': u32(6) }),
    { slidingWindowPattern: sixth },
  ],
  ['the same where nothing is stated', archOf('gemma3n', windows), { slidingWindowPattern: sixth }],
  ...['gemma2', 'gpt-oss'].map((name): [string, GgufArch, GgufArch] => [
    `that every second layer of ${name} does`,
    archOf(name, windows),
    { slidingWindowPattern: [true, false, true, false, true, false] },
  ]),
  [
    'windows that the server ignores',
    archOf('phi3', windows),
    { slidingWindowPattern: Array.from({ length: 6 }, () => false) },
  ],
  [
    'no windows stated',
    archOf('gemma3', { ...windows, 'attention.sliding_window_pattern': u32(0) }),
    { slidingWindowPattern: undefined },
  ],
  ['an architecture without windows', archOf('constructor', windows), { slidingWindowPattern: undefined }],
  [
    'the windows by layer',
    archOf('any', { 'attention.sliding_window_pattern': { type: 'bool[]', value: [true, true, false, true] } }),
    { slidingWindowPattern: [true, true, false, true] },
  ],
  [
    'the heads by layer',
    archOf('gemma4', { 'attention.head_count_kv': { type: 'u32[]', value: [1, 1, 4, 1] } }),
    { headCountKv: 4, headCountKvByLayer: [1, 1, 4, 1] },
  ],
  [
    'no heads at all',
    archOf('any', { 'attention.head_count_kv': { type: 'u32[]', value: [] } }),
    { headCountKv: undefined },
  ],
  [
    'texts where numbers belong',
    archOf('any', { block_count: { type: 'string', value: '32' } }),
    { blockCount: undefined },
  ],
  [
    'more layers than any model has',
    archOf('gemma3', { ...windows, block_count: u32(4e9) }),
    { blockCount: undefined, slidingWindowPattern: undefined },
  ],
])('a head tells %s', (_name, arch, fields) => {
  // Compares just the fields that the row names, including those that have to be undefined.
  const told = Object.keys(fields).map((field) => [field, arch[field as keyof GgufArch]])
  expect(Object.fromEntries(told)).toEqual(fields)
})

// The number of layers is a must. Beyond it one of three is enough: a latent rank, both widths, or
// the embedding length together with heads.
test.each<[GgufArch, boolean]>([
  [{ embeddingLength: 8, headCount: 2 }, false],
  [{ blockCount: 2 }, false],
  [{ blockCount: 2, kvLoraRank: 8 }, true],
  [{ blockCount: 2, keyLength: 8 }, false],
  [{ blockCount: 2, keyLength: 8, valueLength: 8 }, true],
  [{ blockCount: 2, embeddingLength: 8 }, false],
  [{ blockCount: 2, embeddingLength: 8, headCountKvByLayer: [1] }, true],
])('%j is enough for an estimate: %s', (arch, isEnough) => {
  expect(canEstimateKv(arch)).toBe(isEnough)
})
