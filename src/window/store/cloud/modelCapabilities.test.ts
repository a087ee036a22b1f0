/*
 * Checks how the entries of a provider's model list are read. In the first test, read folds the
 * parsed abilities into a string of signs, so that a table row pairs an entry with its whole
 * reading. The second test uses canChat as a filter over entries and compares the names that are
 * left.
 */
import { expect, test } from 'vitest'
import { canChat, parseModelCapabilities } from './modelCapabilities.ts'

/** vision, tools, reasoning, reasoning advertised, context */
function read(entry: Record<string, unknown>): string {
  const { supportsVision, supportsToolCalling, supportsReasoning, reasoningAdvertised, contextLength } =
    parseModelCapabilities(entry)
  const flags = [supportsVision, supportsToolCalling, supportsReasoning, reasoningAdvertised].map((flag) =>
    flag ? '+' : '-',
  )
  // The trim drops the space left at the end when no context length was found: the silent entry
  // gives '+++-'.
  return `${flags.join('')} ${contextLength ?? ''}`.trim()
}

// A reasoning field alone doesn't end the assumption that a model can do everything, so
// `reasoning: {}` still gives '+++-'. Unusable lengths are passed over: 0 and 'unlimited' fail,
// then 40960.7 is rounded down to 40960.
test.each<[Record<string, unknown>, string]>([
  [{ id: 'silent' }, '+++-'],
  [{ max_model_len: 8192 }, '+++- 8192'],
  [{ reasoning: {} }, '+++-'],
  [
    {
      architecture: { input_modalities: ['text', 'Image'] },
      context_length: 262144,
      top_provider: { context_length: 262144 },
      supported_parameters: ['reasoning_effort', 'tools'],
    },
    '++++ 262144',
  ],
  [{ architecture: { modality: 'text+image->text' } }, '+---'],
  [
    { architecture: { input_modalities: ['text'] }, supported_parameters: ['temperature'], context_length: 400000 },
    '---- 400000',
  ],
  [{ supported_parameters: ['temperature'], reasoning: { effort: 'high' } }, '--++'],
  [{ capabilities: { vision: true, function_calling: true, reasoning: 'yes' } }, '++--'],
  [{ top_provider: { context_length: '131072' }, max_model_len: 1 }, '+++- 131072'],
  [{ context_length: 0, top_provider: { context_length: 'unlimited' }, max_model_len: 40960.7 }, '+++- 40960'],
  [{ meta: { n_ctx: 8192, n_ctx_train: 131072 } }, '+++- 8192'],
  [{ max_input_tokens: 200000, max_tokens: 8192 }, '+++- 200000'],
  [{ context_window: 131072 }, '+++- 131072'],
  [{ context_length: -1, top_provider: null, max_model_len: {} }, '+++-'],
])('%j reads as %s', (entry, expected) => {
  expect(read(entry)).toBe(expected)
})

test('models that can’t chat are told by what their list says, or by their names', () => {
  // Stated outputs decide first, then the mode, then the name. 'text->image' counts by what
  // follows the arrow, and whisper-1 is caught by its name alone.
  const entries = [
    { id: 'text-embedding-3-large', output_modalities: ['embeddings'] },
    { id: 'bge-m3', mode: 'embedding' },
    { id: 'painter', architecture: { modality: 'text->image' } },
    { id: 'whisper-1', object: 'model' },
    { id: 'o3-mini', mode: 'chat' },
    { id: 'seer', architecture: { modality: 'text+image->text' } },
    { id: 'gpt-4o', object: 'model' },
  ]
  expect(entries.filter(canChat).map(({ id }) => id)).toEqual(['o3-mini', 'seer', 'gpt-4o'])
})
