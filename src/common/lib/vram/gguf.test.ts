/*
 * Tests the GGUF head parser against heads built by the writer, some of them spliced byte by byte.
 * Each sample architecture is cut at every length, to show that a tolerant parse yields a prefix
 * of the whole and that a part called settled gives the same architecture as the whole head.
 * Further tests cover single value types, claimed counts that are far too large, and random byte
 * changes, where the number and size of reads must stay bounded.
 */
import * as fc from 'fast-check'
import { describe, expect, test } from 'vitest'
import { bytesReader, parseGgufMetadata, parseGgufMetadataBytes, type GgufReader } from './gguf.ts'
import { encodeGgufMetadata, type EncodeValue } from './ggufWriter.ts'
import { archFromMetadata, archIsSettled } from './modelArch.ts'

type Pairs = [string, EncodeValue][]

/**
 * Must match the parser's own message word for word, since the parser tells a cut from other
 * errors by that text.
 */
const CUT = 'Unexpected EOF in GGUF header'
const tolerant = (bytes: Uint8Array) => parseGgufMetadata(bytesReader(bytes), { allowTruncated: true })
/**
 * Four tokens, one of them empty: the vocabulary size is their count wherever the shape states no
 * `vocab_size`.
 */
const tokenizer: Pairs = [
  ['tokenizer.ggml.model', { type: 'string', value: 'gpt2' }],
  ['tokenizer.ggml.tokens', { type: 'string[]', value: ['<s>', 'a', 'ä', ''] }],
  ['tokenizer.chat_template', { type: 'string', value: '{{ messages }}{{ bos_token }}' }],
]

/** A model's head as writers order it: its shape first, the tokenizer behind it. */
function head(architecture: string, shape: Record<string, number | number[] | boolean[]>): Uint8Array {
  // The first element decides the type of a list, so an empty one would be written as `u32[]`.
  const encoded = (value: number | number[] | boolean[]): EncodeValue =>
    typeof value === 'number'
      ? { type: 'u32', value }
      : isBooleans(value)
        ? { type: 'bool[]', value }
        : { type: 'u32[]', value }
  return encodeGgufMetadata([
    ['general.architecture', { type: 'string', value: architecture }],
    ...Object.entries(shape).map(([suffix, value]): Pairs[0] => [`${architecture}.${suffix}`, encoded(value)]),
    ...tokenizer,
  ])
}

function isBooleans(list: number[] | boolean[]): list is boolean[] {
  return typeof list[0] === 'boolean'
}

const heads = { block_count: 8, embedding_length: 512, 'attention.head_count': 8, 'attention.head_count_kv': 2 }
const widths = { 'attention.key_length': 64, 'attention.value_length': 64 }
const stateSpace = {
  full_attention_interval: 4,
  'ssm.inner_size': 512,
  'ssm.state_size': 128,
  'ssm.group_count': 16,
  'ssm.conv_kernel': 4,
}
const predicts = { ...heads, ...widths, nextn_predict_layers: 1 }

/** One for each way in which the estimate tells architectures apart. */
const architectures: [string, Parameters<typeof head>[1]][] = [
  ['llama', { ...heads, vocab_size: 128256, context_length: 8192, feed_forward_length: 2048 }],
  ['deepseek2', { ...heads, 'attention.kv_lora_rank': 512, 'attention.key_length_mla': 64 }],
  ['gemma3', { ...heads, ...widths, 'attention.sliding_window': 512 }],
  ['gemma3n', { ...heads, 'attention.sliding_window': 512, 'attention.shared_kv_layers': 2 }],
  [
    'gemma4',
    {
      ...heads,
      'attention.sliding_window': 512,
      'attention.head_count_kv': [1, 1, 4, 1, 1, 4, 1, 4],
      'attention.sliding_window_pattern': [true, true, false, true, true, false, true, false],
      'attention.key_length_swa': 32,
      'attention.value_length_swa': 32,
    },
  ],
  ...['qwen35', 'qwen35moe', 'qwen3next', 'nemotron_h', 'nemotron_h_moe'].map((name): [string, typeof predicts] => [
    name,
    { ...predicts, ...stateSpace },
  ]),
  ...['minimax-01', 'glm-dsa', 'deepseek32', 'glm5next', 'glm5-next', 'step35', 'hy_v3', 'mimo2'].map(
    (name): [string, typeof predicts] => [name, predicts],
  ),
]

test.each(architectures)(
  'a head of %s, cut anywhere, says what it holds or that bytes are missing',
  (architecture, shape) => {
    const bytes = head(architecture, shape)
    const whole = parseGgufMetadataBytes(bytes)
    const arch = archFromMetadata(whole)
    // Only llama states a size of its own, and that outranks the four tokens counted in the list.
    expect(whole).toMatchObject({ architecture, truncated: false, vocabSize: architecture === 'llama' ? 128256 : 4 })

    // Lengths at which a part already counted as settled.
    const settledAt = new Set<number>()
    for (let length = 0; length < bytes.length; length += 1) {
      const cut = bytes.subarray(0, length)
      expect(() => parseGgufMetadataBytes(cut)).toThrow(CUT)
      // Magic and version take 4 bytes each, the tensor and pair counts 8 each. These 24 are read
      // before the parser starts to tolerate a cut, so even the tolerant parse throws below them.
      if (length < 24) {
        expect(() => tolerant(cut)).toThrow(CUT)
        continue
      }
      const part = tolerant(cut)
      expect(part.truncated).toBe(true)
      // A map keeps insertion order, so the pairs of a part must be the first pairs of the whole.
      // This also shows that no half-read value is stored.
      expect([...part.values]).toEqual([...whole.values].slice(0, part.values.size))
      if (!archIsSettled(part)) continue
      settledAt.add(length)
      // Whoever takes a part for the whole gets the same estimate.
      expect(archFromMetadata(part)).toEqual(arch)
    }
    // Without this the test would pass even if no part ever settled, as the comparison above would
    // never run.
    expect(settledAt.size).toBeGreaterThan(0)
  },
)

test('values are read by their types; what no estimate needs is passed over', () => {
  const bytes = encodeGgufMetadata(
    [
      ['a', { type: 'i32', value: -3 }],
      ['b', { type: 'u64', value: 2 ** 40 }],
      ['c', { type: 'bool', value: true }],
      ['__proto__', { type: 'string', value: 'ö' }],
      ['names', { type: 'string[]', value: ['x', 'yy'] }],
      ['heads', { type: 'u32[]', value: [0, 0, 16, 0] }],
      ['a', { type: 'u32', value: 4 }],
    ],
    { tensorCount: 99 },
  )
  // The second `a` replaces the first, `names` is skipped as a list of strings, and `__proto__` is
  // an ordinary key because the values live in a Map.
  expect(parseGgufMetadataBytes(bytes)).toEqual({
    version: 3,
    tensorCount: 99,
    truncated: false,
    values: new Map<string, unknown>([
      ['a', 4],
      ['b', 2 ** 40],
      ['c', true],
      ['__proto__', 'ö'],
      ['heads', [0, 0, 16, 0]],
    ]),
  })
})

/** A head with one pair named "k" whose value is written byte by byte. */
function oneValue(type: number, ...value: number[]): Uint8Array {
  // The last 8 bytes are the type code and the value of a u32, 4 each. Cutting them off leaves the
  // fixed head and the key, ready for any other type.
  const start = encodeGgufMetadata([['k', { type: 'u32', value: 0 }]]).slice(0, -8)
  return Uint8Array.of(...start, type, 0, 0, 0, ...value)
}
/**
 * Uses the platform's byte order, while the parser reads the low byte first, so these tests need a
 * little-endian machine.
 */
const u64 = (value: number) => [...new Uint8Array(new BigUint64Array([BigInt(value)]).buffer)]
/**
 * What follows the array code: element type 6, a count of two, and two 4-byte floats of zero.
 */
const floats = [6, 0, 0, 0, ...u64(2), ...new Uint8Array(8)]

// Numbers are stored low byte first: 0, 0, 0x80, 0x3f is 0x3f800000, the float 1. Arrays that the
// parser passes over leave no entry, hence `undefined`.
test.each([
  ['a 32-bit float', oneValue(6, 0, 0, 0x80, 0x3f), 1],
  ['a 64-bit float', oneValue(12, 0, 0, 0, 0, 0, 0, 0xf0, 0xbf), -1],
  ['a signed byte', oneValue(1, 0xff), -1],
  ['a signed 64-bit number', oneValue(11, ...new Uint8Array(8).fill(0xff)), -1],
  ['an array of floats', oneValue(9, ...floats), undefined],
  ['an array of arrays', oneValue(9, 9, 0, 0, 0, ...u64(2), ...floats, ...floats), undefined],
  ['an empty array of an unknown type', oneValue(9, 99, 0, 0, 0, ...u64(0)), undefined],
])('%s', (_name, bytes, value) => {
  expect(parseGgufMetadataBytes(bytes).values.get('k')).toBe(value)
})

describe('files that are damaged, or something else', () => {
  test.each([
    ['pairs', [...u64(2 ** 40)]],
    // One that has no name.
    ['lists', [...u64(9), ...u64(0), 9, 0, 0, 0, 9, 0, 0, 0, ...u64(900_000)]],
  ])('a head that counts %s without an end holds nobody up', (_name, counts) => {
    // The first 16 bytes are magic, version and tensor count; the given bytes start with the pair
    // count that follows. In the second case the first of nine pairs has an empty key and an array
    // of 900,000 arrays, above the limit of 10,000.
    const head = Uint8Array.of(...encodeGgufMetadata([]).subarray(0, 16), ...counts)
    let position = 0
    let reads = 0
    // Past the end this hands out zeros instead of raising the end-of-bytes error, so only the
    // parser's own limits can stop it.
    const read = (length: number) => {
      reads += 1
      position += length
      return position <= head.length ? head.slice(position - length, position) : new Uint8Array(length)
    }
    expect(() => parseGgufMetadata({ read, skip() {} })).toThrow('describes no model')
    expect(reads).toBeLessThan(100)
  })

  // Low byte first, 0x20 in the seventh byte is 2 ** 53, one more than the largest exact integer.
  const tooLarge = [0, 0, 0, 0, 0, 0, 0x20, 0]
  // The tolerant parse forgives only missing bytes. Here the claimed sizes must be refused before
  // the read, or the error would be the end of bytes, which it would swallow.
  test.each([
    ['no model', Uint8Array.of(1, 2, 3, 4), 'Not a GGUF file'],
    ['the first version', encodeGgufMetadata([], { version: 1 }), 'Unsupported GGUF version 1'],
    ['an unknown type', oneValue(13), 'Unknown GGUF value type 13'],
    ['an unknown type in an array', oneValue(9, 99, 0, 0, 0, ...u64(1)), 'Unknown GGUF value type 99'],
    ['a number that no double holds', oneValue(10, ...tooLarge), 'exceeds the largest exact integer'],
    ['a text of 2 GB', oneValue(8, ...u64(2 ** 31)), 'describes no model'],
    ['a list of a billion numbers', oneValue(9, 4, 0, 0, 0, ...u64(2 ** 30)), 'describes no model'],
    [
      'arrays without end',
      oneValue(9, ...Array.from({ length: 5000 }, () => [9, 0, 0, 0, ...u64(1)]).flat()),
      'nested too deeply',
    ],
  ])('%s', (_name, bytes, message) => {
    expect(() => tolerant(bytes)).toThrow(message)
  })

  test('are never believed: no more is read than is there', () => {
    // The gemma4 sample, chosen by position: it has lists by layer, of numbers and of booleans, so
    // changed bytes can also hit counts and element types.
    const [, shape] = architectures[4]!
    const good = head('gemma4', shape)
    const flips = fc.array(fc.tuple(fc.nat(good.length - 1), fc.nat(255)), { minLength: 1, maxLength: 8 })
    // The fixed seed repeats the same 3,000 sets of changes in every run.
    fc.assert(
      fc.property(flips, (changes) => {
        const bytes = good.slice()
        for (const [at, value] of changes) bytes[at] = value
        const { reader, reads } = counted(bytes)
        try {
          const arch = archFromMetadata(parseGgufMetadata(reader, { allowTruncated: true }))
          expect(arch.slidingWindowPattern?.length ?? 0).toBeLessThanOrEqual(65536)
        } catch (error) {
          expect(error).toBeInstanceOf(Error)
        }
        // Checked whether the parse succeeded or threw. 16 MiB is the parser's limit for one
        // value.
        expect(reads.count).toBeLessThan(bytes.length)
        expect(reads.longest).toBeLessThanOrEqual(16 * 1024 ** 2)
      }),
      { numRuns: 3000, seed: 7 },
    )
  })
})

/**
 * Notes each requested length before passing it on, so a read that fails for lack of bytes is
 * counted too. Skips are not counted, as they hand out no bytes.
 */
function counted(bytes: Uint8Array): { reader: GgufReader; reads: { count: number; longest: number } } {
  const inner = bytesReader(bytes)
  const reads = { count: 0, longest: 0 }
  return {
    reads,
    reader: {
      read(length) {
        reads.count += 1
        reads.longest = Math.max(reads.longest, length)
        return inner.read(length)
      },
      skip: inner.skip,
    },
  }
}
