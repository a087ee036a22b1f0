/** What a model's head says about its shape, under the names that the memory estimate uses. */
import type { GgufArch } from '../../types/models.ts'
import type { GgufMetadata, GgufScalar } from './gguf.ts'

type NumberField = {
  [Name in keyof GgufArch]-?: NonNullable<GgufArch[Name]> extends number ? Name : never
}[keyof GgufArch]

/** In the file each key begins with the architecture's name and a dot. */
const numberFields: Record<string, NumberField> = {
  context_length: 'contextLength',
  block_count: 'blockCount',
  embedding_length: 'embeddingLength',
  feed_forward_length: 'feedForwardLength',
  vocab_size: 'vocabSize',
  'attention.head_count': 'headCount',
  'attention.head_count_kv': 'headCountKv',
  'attention.key_length': 'keyLength',
  'attention.value_length': 'valueLength',
  'attention.sliding_window': 'slidingWindow',
  full_attention_interval: 'fullAttentionInterval',
  'attention.kv_lora_rank': 'kvLoraRank',
  'attention.key_length_mla': 'keyLengthMla',
  'attention.key_length_swa': 'keyLengthSwa',
  'attention.value_length_swa': 'valueLengthSwa',
  'attention.shared_kv_layers': 'sharedKvLayers',
  'ssm.inner_size': 'ssmInnerSize',
  'ssm.state_size': 'ssmStateSize',
  'ssm.group_count': 'ssmGroupCount',
  'ssm.conv_kernel': 'ssmConvKernel',
  nextn_predict_layers: 'nextnPredictLayers',
}

/** Of architectures whose files don't say how often a layer sees the whole context. The server uses no windows of phi3. */
const defaultWindowPeriods = new Map([
  ['gemma2', 2],
  ['gemma3', 6],
  ['gemma3n', 6],
  ['gpt-oss', 2],
  ['phi3', 1],
])

/** No model comes near it; a damaged file may name billions, and the estimate goes through them one by one. */
const MOST_BLOCKS = 65536

export function archFromMetadata({ architecture, vocabSize, values }: GgufMetadata): GgufArch {
  const arch: GgufArch = {
    ...(architecture !== undefined && { architecture }),
    ...(vocabSize !== undefined && { vocabSize }),
  }
  if (architecture === undefined) return arch
  const read = (suffix: string) => values.get(`${architecture}.${suffix}`)

  for (const [suffix, field] of Object.entries(numberFields)) {
    const value = read(suffix)
    if (typeof value === 'number') arch[field] = value
  }
  if (arch.blockCount !== undefined && arch.blockCount > MOST_BLOCKS) delete arch.blockCount

  const headsByLayer = read('attention.head_count_kv')
  if (isNumberList(headsByLayer)) {
    arch.headCountKvByLayer = headsByLayer
    arch.headCountKv = headsByLayer.reduce((most, heads) => Math.max(most, heads))
  }
  const pattern = windowPattern(arch, read('attention.sliding_window_pattern'))
  if (pattern) arch.slidingWindowPattern = pattern
  return arch
}

/** Which layers see only the window. The file has a list, or how often a layer sees everything, or neither. */
export function windowPattern(
  { architecture = '', blockCount, slidingWindow }: GgufArch,
  stored?: GgufScalar,
): boolean[] | undefined {
  if (Array.isArray(stored)) return stored.map(Boolean)
  const period = typeof stored === 'number' ? stored : defaultWindowPeriods.get(architecture)
  if (!blockCount || !slidingWindow || !period) return undefined
  return Array.from({ length: blockCount }, (_, layer) => (layer + 1) % period !== 0)
}

function isNumberList(value: GgufScalar | undefined): value is number[] {
  return Array.isArray(value) && value.length > 0 && typeof value[0] === 'number'
}

export function canEstimateKv(arch: GgufArch): boolean {
  if (arch.blockCount === undefined) return false
  if (arch.kvLoraRank !== undefined) return true
  if (arch.keyLength !== undefined && arch.valueLength !== undefined) return true
  const knowsHeads =
    arch.headCountKv !== undefined || arch.headCount !== undefined || (arch.headCountKvByLayer ?? []).length > 0
  return arch.embeddingLength !== undefined && knowsHeads
}

/**
 * Whether a head, possibly cut short, holds everything that the estimate reads. Writers put the tokenizer behind the
 * model's shape, so one of its keys proves that nothing of the shape is missing.
 */
export function archIsSettled(metadata: GgufMetadata): boolean {
  if (!metadata.truncated) return true
  const reachedTokenizer = metadata.values.keys().some((key) => key.startsWith('tokenizer.'))
  return reachedTokenizer && metadata.vocabSize !== undefined && canEstimateKv(archFromMetadata(metadata))
}
