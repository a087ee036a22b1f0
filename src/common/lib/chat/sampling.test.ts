/*
 * Follows a model's recommended sampling from its defaults to the request: a profile is picked by
 * whether the turn thinks, then written with the field names of the server in use. The other
 * tables cover when a setting may take a recommendation, which template arguments are sent, and
 * how the answer's length is bounded by the context window.
 */
import { expect, test } from 'vitest'
import type { InferenceDefaults } from '../../types/models.ts'
import { boundMaxOutputTokens, chatTemplateKwargs, isAdoptable, resolveSampling, toRequestBody } from './sampling.ts'

const base = { topK: 20, minP: 0, repetitionPenalty: 1 }
const defaults: InferenceDefaults = {
  ...base,
  thinking: { temperature: 1, topP: 0.95, presencePenalty: 0 },
  instruct: { temperature: 0.7, topP: 0.8, presencePenalty: 1.5 },
  reasoningEffort: 'low',
}

// The reasoning effort is in no expected profile, because it is taken out before the rest is
// spread.
test.each([
  ['thinking', defaults, true, { ...base, ...defaults.thinking }],
  ['not thinking', defaults, false, { ...base, ...defaults.instruct }],
  ['without profiles', base, true, base],
  ['without any', undefined, true, {}],
])('recommendations of a turn %s', (_, given, thinking, profile) => {
  expect(resolveSampling(given, thinking)).toEqual(profile)
})

test('each server gets only the fields it knows, and never a temperature', () => {
  // Zeros must survive, since only undefined fields are dropped. The whole body is compared, so a
  // temperature that slipped in would fail.
  expect(toRequestBody(resolveSampling(defaults, true))).toEqual({
    top_p: 0.95,
    top_k: 20,
    presence_penalty: 0,
    min_p: 0,
    repeat_penalty: 1,
  })
  // This dialect has no name for `minP`, so the field disappears, and the repetition penalty goes
  // by another name.
  expect(toRequestBody(resolveSampling(defaults, false), 'karvex')).toEqual({
    top_p: 0.8,
    top_k: 20,
    presence_penalty: 1.5,
    repetition_penalty: 1,
  })
})

// The adopted value outranks the default: a current 1 with 1 adopted may change although the
// default is 0.7, but 0.4 is the user's own choice.
test.each([
  [1, 1, 0.7, true],
  [0.4, 1, 0.7, false],
  [0.7, undefined, 0.7, true],
  [1.4, undefined, 0.7, false],
  [undefined, undefined, undefined, true],
  ['xhigh', 'medium', undefined, false],
])(
  'the setting %s, last adopted as %s, with the default %s, may take a recommendation: %s',
  (current, adopted, appDefault, may) => {
    expect(isAdoptable<unknown>(current, adopted, appDefault)).toBe(may)
  },
)

test.each([
  [true, true, true, 'low', { enable_thinking: true, reasoning_effort: 'low' }],
  [true, false, false, 'low', { enable_thinking: false }],
  [false, false, true, 'xhigh', { reasoning_effort: 'xhigh' }],
  [false, true, true, undefined, {}],
] as const)(
  'template arguments: toggle %s, on %s, thinks %s, effort %s',
  (supportsThinkingToggle, thinkingEnabled, thinkingActive, reasoningEffort, kwargs) => {
    expect(chatTemplateKwargs({ supportsThinkingToggle, thinkingEnabled, thinkingActive, reasoningEffort })).toEqual(
      kwargs,
    )
  },
)

// Half the window is the limit: 2048 gives 1024. A window of 1 would round down to 0 and is raised
// to 1. A window of 0 counts as unknown, like undefined, and leaves the request as it is.
test.each([
  [1024, 32768, 1024],
  [32768, 2048, 1024],
  [32768, undefined, 32768],
  [32768, 0, 32768],
  [4096, 1, 1],
])('an answer of %s tokens in a window of %s gets %s', (maxTokens, window, bounded) => {
  expect(boundMaxOutputTokens(maxTokens, window)).toBe(bounded)
})
