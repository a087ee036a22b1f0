/** Turns a small sentence model, as its makers publish it, into the file that llama-server reads. */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writeGguf, type Tensor } from './ggufFile.ts'

/** The names of its parts, there and here. */
const NAMES: [RegExp, string][] = [
  [/^embeddings\.word_embeddings/, 'token_embd'],
  [/^embeddings\.position_embeddings/, 'position_embd'],
  [/^embeddings\.token_type_embeddings/, 'token_types'],
  [/^embeddings\.LayerNorm/, 'token_embd_norm'],
  [/^encoder\.layer\.(\d+)\.attention\.self\.query/, 'blk.$1.attn_q'],
  [/^encoder\.layer\.(\d+)\.attention\.self\.key/, 'blk.$1.attn_k'],
  [/^encoder\.layer\.(\d+)\.attention\.self\.value/, 'blk.$1.attn_v'],
  [/^encoder\.layer\.(\d+)\.attention\.output\.dense/, 'blk.$1.attn_output'],
  [/^encoder\.layer\.(\d+)\.attention\.output\.LayerNorm/, 'blk.$1.attn_output_norm'],
  [/^encoder\.layer\.(\d+)\.intermediate\.dense/, 'blk.$1.ffn_up'],
  [/^encoder\.layer\.(\d+)\.output\.dense/, 'blk.$1.ffn_down'],
  [/^encoder\.layer\.(\d+)\.output\.LayerNorm/, 'blk.$1.layer_output_norm'],
]
/**
 * Goes into `bert.pooling_type`: the vector of a text is the average over the vectors of its
 * tokens.
 */
const MEAN_OF_ALL_TOKENS = 1

/**
 * The part of `config.json` that is carried over. The cast checks nothing, so a field that is
 * absent there shows up only when it is written.
 */
interface Config {
  hidden_size: number
  intermediate_size: number
  layer_norm_eps: number
  max_position_embeddings: number
  num_attention_heads: number
  num_hidden_layers: number
}

/**
 * Expects `config.json`, `vocab.txt` and `model.safetensors` in `folder`. The first two become the
 * metadata, the third the tensors, renamed by `NAMES`.
 */
export async function writeEmbeddingModel(file: string, folder: string): Promise<void> {
  const config = JSON.parse(await readFile(join(folder, 'config.json'), 'utf8')) as Config
  // A word's line, counted from zero, is its token id, so the order must stay as it is. `trimEnd`
  // keeps the last line break from adding an empty word.
  const words = (await readFile(join(folder, 'vocab.txt'), 'utf8')).trimEnd().split('\n')
  // Fits "[CLS]" as well as "[unused0]", but not a lone "[" or "[]", which stay ordinary words.
  const isControl = (word: string) => /^\[.+\]$/.test(word)
  // The word has to be in the vocabulary: `indexOf` gives -1 otherwise, which is no token id.
  const idOf = (word: string) => ({ type: 'u32', value: words.indexOf(word) }) as const
  const u32 = (value: number) => ({ type: 'u32', value }) as const
  await writeGguf(
    file,
    {
      'general.architecture': { type: 'string', value: 'bert' },
      'bert.block_count': u32(config.num_hidden_layers),
      'bert.context_length': u32(config.max_position_embeddings),
      'bert.embedding_length': u32(config.hidden_size),
      'bert.feed_forward_length': u32(config.intermediate_size),
      'bert.attention.head_count': u32(config.num_attention_heads),
      'bert.attention.layer_norm_epsilon': { type: 'f32', value: config.layer_norm_eps },
      'bert.attention.causal': { type: 'bool', value: false },
      'bert.pooling_type': u32(MEAN_OF_ALL_TOKENS),
      'tokenizer.ggml.model': { type: 'string', value: 'bert' },
      'tokenizer.ggml.token_type_count': u32(2),
      'tokenizer.ggml.tokens': {
        type: 'string[]',
        // There a mark says that a piece goes on with a word, here that it begins one.
        value: words.map((word) => (isControl(word) ? word : word.startsWith('##') ? word.slice(2) : `▁${word}`)),
      },
      'tokenizer.ggml.token_type': { type: 'i32[]', value: words.map((word) => (isControl(word) ? 3 : 1)) },
      'tokenizer.ggml.bos_token_id': idOf('[CLS]'),
      'tokenizer.ggml.cls_token_id': idOf('[CLS]'),
      'tokenizer.ggml.seperator_token_id': idOf('[SEP]'),
      'tokenizer.ggml.unknown_token_id': idOf('[UNK]'),
      'tokenizer.ggml.padding_token_id': idOf('[PAD]'),
      'tokenizer.ggml.mask_token_id': idOf('[MASK]'),
    },
    tensorsIn(await readFile(join(folder, 'model.safetensors'))),
  )
}

/** Its file begins with the length of a JSON text that says where in the rest each tensor lies. */
function tensorsIn(bytes: Buffer): Tensor[] {
  // The length takes the first 8 bytes, lowest byte first. With a text of 1000 bytes the tensors
  // begin at 1008, and the offsets in the text count from there.
  const start = 8 + Number(bytes.readBigUInt64LE())
  const index = JSON.parse(bytes.toString('utf8', 8, start)) as Record<
    string,
    { shape: number[]; data_offsets: number[] }
  >
  return Object.entries(index).flatMap(([theirs, { shape, data_offsets: place }]) => {
    // Entries that no pattern fits are left out, among them `__metadata__`, which has neither
    // shape nor offsets. So this check has to come before `place` is taken apart.
    const [pattern, ours] = NAMES.find(([name]) => name.test(theirs)) ?? []
    if (!pattern || !ours) return []
    const [from, to] = place as [number, number]
    // `subarray` only looks into the file's buffer, at an offset that needn't be a multiple of 4
    // as `Float32Array` demands. The `Uint8Array` copies the bytes into a buffer of their own that
    // starts at zero. They have to be 32-bit floats.
    const values = new Float32Array(new Uint8Array(bytes.subarray(start + from, start + to)).buffer)
    // The patterns are open at the end, so what follows them stays:
    // "encoder.layer.3.attention.self.query.weight" becomes "blk.3.attn_q.weight".
    return { name: theirs.replace(pattern, ours), shape, values }
  })
}
