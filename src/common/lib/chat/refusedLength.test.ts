/*
 * Pins down which numbers are read from the words of a server that refused a request. One reader
 * finds the context window and the prompt's length, the other the longest answer that a model
 * allows. The wordings differ in order, punctuation and what they count, so each row guards one
 * phrasing against changes made for another.
 */
import { expect, test } from 'vitest'
import { readAllowedAnswer, readRefusedLength } from './refusedLength.ts'

// A size left out of a row must not be answered, even if the words hold a likely number. Where a
// request of 9000 tokens is split into 5000 for messages and 4000 for the completion, only the
// 5000 count as the prompt. The last row names no number at all and still expects an empty record:
// too long, by an unknown amount.
test.each<[words: string, size?: number, prompt?: number]>([
  ['request (8624 tokens) exceeds the available context size (8192 tokens), try increasing it', 8192, 8624],
  ['The prompt has 11189 tokens, but the model takes at most 8192', 8192, 11_189],
  [
    'Request too large for model `llama-3.1-8b-instant` in organization `org_01` service tier `on_demand` on tokens per minute (TPM): Limit 6000, Requested 8050, please reduce your message size and try again.',
    6000,
  ],
  [
    "This model's maximum context length is 8192 tokens. However, you requested 9000 tokens (5000 in the messages, 4000 in the completion). Please reduce the length of the messages or completion.",
    8192,
    5000,
  ],
  [
    "'max_tokens' or 'max_completion_tokens' is too large: 16384. This model's maximum context length is 8192 tokens and your request has 1021 input tokens (16384 > 8192 - 1021).",
    8192,
    1021,
  ],
  ['prompt is too long: 213462 tokens > 200000 maximum', 200_000, 213_462],
  [
    'input length and `max_tokens` exceed context limit: 190000 + 16384 > 200000, decrease input length',
    200_000,
    190_000,
  ],
  ['The input token count (1196265) exceeds the maximum number of tokens allowed (1048576).', 1_048_576],
  ["This model's maximum prompt length is 131072 but the request contains 537812 tokens.", 131_072],
  [
    'Prompt contains 40123 tokens and 0 draft tokens, too large for model with 32768 maximum context length',
    32_768,
    40_123,
  ],
  ["The input (9000 tokens) is longer than the model's context length (8192 tokens).", 8192],
  ['{"error":{"message":"Your input is too long.","code":"context_length_exceeded"}}'],
])('too long: "%s"', (words, contextWindow, promptTokens) => {
  // Spreading undefined adds no key, so a row without numbers expects {}, which is not the same as
  // the undefined of the next test.
  const known = { ...(contextWindow && { contextWindow }), ...(promptTokens && { promptTokens }) }
  expect(readRefusedLength(words)).toEqual(known)
})

// In the first row the request for 2000 would fit the limit of 30000 by itself, and only earlier
// use stands in its way; above, 8050 could never fit into 6000. The other two complain about the
// length of the answer and return in the next test, where they yield 8192.
test.each([
  'Rate limit reached for gpt-4o on tokens per min (TPM): Limit 30000, Used 29000, Requested 2000. Please try again in 2s.',
  'Invalid max_tokens value, the valid range of max_tokens is [1, 8192]',
  '`max_tokens` must be less than or equal to `8192`, the maximum value for `max_tokens` is less than the `context_window` for this model',
])('not about the length of the conversation: "%s"', (words) => {
  expect(readRefusedLength(words)).toBeUndefined()
})

// An exclusive upper bound of 8193 allows 8192. A refusal of the parameter itself names no limit,
// and digits within a model's name must not be taken for one.
test.each<[words: string, allowed: number | undefined]>([
  ['Invalid max_tokens value, the valid range of max_tokens is [1, 8192]', 8192],
  [
    'max_tokens is too large: 16384. This model supports at most 4096 completion tokens, whereas you provided 16384.',
    4096,
  ],
  [
    'max_tokens: 16384 > 8192, which is the maximum allowed number of output tokens for claude-3-5-haiku-20241022',
    8192,
  ],
  [
    '`max_tokens` must be less than or equal to `8192`, the maximum value for `max_tokens` is less than the `context_window` for this model',
    8192,
  ],
  [
    'Unable to submit request because it has a maxOutputTokens value of 16384 but the supported range is from 1 (inclusive) to 8193 (exclusive).',
    8192,
  ],
  ["Unsupported parameter: 'max_tokens' is not supported with this model.", undefined],
  ['There is no model llama-8192.', undefined],
])('of 16384 tokens that are too many: "%s"', (words, allowed) => {
  expect(readAllowedAnswer(words, 16_384)).toBe(allowed)
})
