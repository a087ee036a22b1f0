/**
 * Writes a language model of a few megabytes that says what it is told, for the real llama-server: with it tool calls and
 * thoughts come through the server's own templates, tokens and parsers, and each run is like the last.
 *
 * It has one layer with one head. Each token is a random pattern. The head looks for the trigger of the highest rank
 * anywhere in the prompt and adds its pattern, which the first piece of its answer fits best. Each further piece fits the
 * pattern of the piece before it.
 */
import type { EncodeValue } from '../../src/common/lib/vram/ggufWriter.ts'
import english from '../../src/window/i18n/en-US.json' with { type: 'json' }
import { writeGguf, type Tensor } from './ggufFile.ts'

interface ScriptedAnswer {
  /** What has to stand in the prompt; the last such answer of a script counts. Empty: always. */
  when: string
  say: string
}

const TEMPLATE = `{%- if tools %}<|im_start|>system
To use a tool, write <tool_call>{"name": its name, "arguments": what it gets}</tool_call>. There are:
{%- for tool in tools %}
{{ tool | tojson }}
{%- endfor %}<|im_end|>
{% endif %}
{%- for message in messages %}<|im_start|>{{ message.role }}
{{ message.content }}
{%- for call in message.tool_calls or [] %}
<tool_call>
{"name": "{{ call.function.name }}", "arguments": {{ call.function.arguments | tojson }}}
</tool_call>
{%- endfor %}<|im_end|>
{% endfor %}
{%- if add_generation_prompt %}<|im_start|>assistant
{% endif %}`

const WIDTH = 512
const HEAD = 128
const [BEGIN, END] = [1, 2]
/** What the kinds of tokens are called in the file. */
const Kind = { normal: 1, unknown: 2, control: 3, own: 4, byte: 6 }
/** The two dimensions of a pattern that aren't random: always one, and the rank of a trigger. */
const [ONE, RANK] = [0, 1]
/** The part of a pattern that the head passes on. */
const PASSED_ON = { from: 64, to: 64 + HEAD }

export async function writeScriptedModel(file: string, script: readonly ScriptedAnswer[], context = 65_536) {
  const vocabulary = createVocabulary()
  const answers = script.map(({ when, say }) => ({
    trigger: when ? vocabulary.add(when, Kind.own) : BEGIN,
    pieces: piecesOf(say, vocabulary),
  }))

  const count = vocabulary.tokens.length
  const random = createRandom()
  const patterns = matrix(count, WIDTH, () => (random() < 0.5 ? -1 : 1))
  for (let token = 0; token < count; token += 1) {
    patterns.row(token)[ONE] = 1
    patterns.row(token)[RANK] = 0
  }
  const output = matrix(count, WIDTH)
  for (const [at, { trigger, pieces }] of answers.entries()) {
    patterns.row(trigger)[RANK] = at + 1
    const first = output.row(pieces[0]!)
    for (let i = PASSED_ON.from; i < PASSED_ON.to; i += 1) first[i]! += patterns.row(trigger)[i]! * 0.75
    for (const [index, piece] of pieces.entries()) {
      const next = output.row(pieces[index + 1] ?? END)
      for (let i = RANK + 1; i < WIDTH; i += 1) next[i]! += patterns.row(piece)[i]!
    }
  }

  const [query, key, value, back] = [
    matrix(WIDTH, WIDTH),
    matrix(HEAD, WIDTH),
    matrix(HEAD, WIDTH),
    matrix(WIDTH, WIDTH),
  ]
  // Of all pairs of dimensions the last one turns least with the position.
  query.row(HEAD - 2)[ONE] = 17
  key.row(HEAD - 2)[RANK] = 17
  for (let i = 0; i < HEAD; i += 1) {
    value.row(i)[PASSED_ON.from + i] = 1
    back.row(PASSED_ON.from + i)[i] = 3
  }
  const tensors: Tensor[] = [
    { name: 'token_embd', ...patterns },
    { name: 'output_norm', ...ones() },
    { name: 'output', ...output },
    { name: 'blk.0.attn_norm', ...ones() },
    { name: 'blk.0.attn_q', ...query },
    { name: 'blk.0.attn_k', ...key },
    { name: 'blk.0.attn_v', ...value },
    { name: 'blk.0.attn_output', ...back },
    { name: 'blk.0.ffn_norm', ...ones() },
    { name: 'blk.0.ffn_gate', ...matrix(HEAD, WIDTH) },
    { name: 'blk.0.ffn_up', ...matrix(HEAD, WIDTH) },
    { name: 'blk.0.ffn_down', ...matrix(WIDTH, HEAD) },
  ]
  const u32 = (number: number): EncodeValue => ({ type: 'u32', value: number })
  await writeGguf(
    file,
    {
      'general.architecture': { type: 'string', value: 'llama' },
      'general.name': { type: 'string', value: 'Scripted' },
      'llama.context_length': u32(context),
      'llama.embedding_length': u32(WIDTH),
      'llama.block_count': u32(1),
      'llama.feed_forward_length': u32(HEAD),
      'llama.attention.head_count': u32(WIDTH / HEAD),
      'llama.attention.head_count_kv': u32(1),
      'llama.attention.layer_norm_rms_epsilon': { type: 'f32', value: 1e-5 },
      'llama.rope.dimension_count': u32(HEAD),
      'llama.rope.freq_base': { type: 'f32', value: 1e9 },
      'llama.vocab_size': u32(count),
      'tokenizer.ggml.model': { type: 'string', value: 'llama' },
      'tokenizer.ggml.tokens': { type: 'string[]', value: vocabulary.tokens },
      'tokenizer.ggml.scores': { type: 'f32[]', value: vocabulary.scores },
      'tokenizer.ggml.token_type': { type: 'i32[]', value: vocabulary.kinds },
      'tokenizer.ggml.bos_token_id': u32(BEGIN),
      'tokenizer.ggml.eos_token_id': u32(END),
      'tokenizer.ggml.add_bos_token': { type: 'bool', value: true },
      'tokenizer.ggml.add_space_prefix': { type: 'bool', value: false },
      'tokenizer.chat_template': { type: 'string', value: TEMPLATE },
    },
    tensors.map((tensor) => ({ ...tensor, name: `${tensor.name}.weight` })),
  )
}

type Vocabulary = ReturnType<typeof createVocabulary>

/** Letters, and English words with all their beginnings, since a tokenizer puts a word together letter by letter. */
function createVocabulary() {
  const tokens: string[] = []
  const kinds: number[] = []
  const scores: number[] = []
  const known = new Set<string>()

  const inFile = (text: string) => text.replaceAll(' ', '▁')
  const isFree = (text: string) => !known.has(inFile(text))
  function add(text: string, kind: number, score = -1e6): number {
    if (!isFree(text)) throw new Error(`“${text}” stands in two places of the script, or is a word: add a letter to it`)
    known.add(inFile(text))
    scores.push(score)
    kinds.push(kind)
    // Those of one's own are looked for in the text as it is.
    return tokens.push(kind === Kind.own ? text : inFile(text)) - 1
  }

  add('<unk>', Kind.unknown, 0)
  add('<s>', Kind.control, 0)
  add('</s>', Kind.control, 0)
  for (let byte = 0; byte < 256; byte += 1) {
    add(`<0x${byte.toString(16).toUpperCase().padStart(2, '0')}>`, Kind.byte, 0)
  }
  for (let letter = 32; letter < 127; letter += 1) add(String.fromCharCode(letter), Kind.normal, -letter)
  const words = new Set(
    Object.values(english)
      .join(' ')
      .match(/ ?[A-Za-z]+/g),
  )
  for (const word of words) {
    for (let length = 2; length <= word.length; length += 1) {
      if (isFree(word.slice(0, length))) add(word.slice(0, length), Kind.normal, -200 - tokens.length)
    }
  }
  return { tokens, kinds, scores, isFree, add }
}

/** Each piece is a token of its own, in the whole script: what comes next hangs on it alone. */
function piecesOf(text: string, { isFree, add }: Vocabulary): number[] {
  const pieces: number[] = []
  let [last, piece] = ['', '']
  for (const word of text.match(/\s*\S+\s*$|\s*\S+/g) ?? []) {
    piece += word
    if (!isFree(piece)) continue
    pieces.push(add(piece, Kind.normal))
    ;[last, piece] = [piece, '']
  }
  // It ends as another answer does.
  if (piece) pieces.splice(-1, 1, add(last + piece, Kind.normal))
  return pieces
}

function matrix(rows: number, columns: number, fill?: () => number) {
  const values = new Float32Array(rows * columns)
  if (fill) for (let i = 0; i < values.length; i += 1) values[i] = fill()
  return { shape: [rows, columns], values, row: (at: number) => values.subarray(at * columns, (at + 1) * columns) }
}

const ones = () => ({ shape: [WIDTH], values: new Float32Array(WIDTH).fill(1) })

/** The same numbers each time. */
function createRandom(): () => number {
  let state = 7
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return state / 2 ** 32
  }
}
