/*
 * Feeds contextUsage one set of props for each table row and compares four of its results at once:
 * the share, the short text, the accessible name and the rows, each joined into a line such as
 * 'Input: 0'.
 */
import { expect, test } from 'vitest'
import { contextUsage, type ContextProps } from './contextUsage.ts'

/**
 * The note is left out, so no case here notices a change to it.
 */
const said = (props: ContextProps) => {
  const { share, text, name, rows } = contextUsage(props)
  return [share, text, name, rows.map(({ label, value }) => `${label}: ${value}`)]
}

// The share is used over maximum, held between 0 and 1: 4096 of 32768 gives 0.125, and 1,500,000
// of 131072 stops at 1. A window of 0 gives 0 instead of a division by zero.
test.each<[string, ContextProps, unknown[]]>([
  [
    "a cloud model's window is named once",
    { usedTokens: 4096, maxTokens: 32768, maxContextSize: 32768, usage: { inputTokens: 0, outputTokens: 999 } },
    [
      0.125,
      '4.1K/33K',
      'Context usage: 4.1K of 33K tokens',
      ['Max Context for Model: 33K', 'Used Context: 4.1K', 'Input: 0', 'Output: 999'],
    ],
  ],
  [
    'an unknown window',
    { usedTokens: 5, maxTokens: 0 },
    [0, '—', 'Context usage: 5 of 0 tokens', ['Configured Context Size: 0', 'Used Context: 5']],
  ],
  [
    'an unknown fill',
    { usedTokens: 0, maxTokens: 8192, usedTokensUnknown: true },
    [0, '—/8.2K', 'Context usage: — of 8.2K tokens', ['Configured Context Size: 8.2K', 'Used Context: —']],
  ],
  [
    "more than fits, in a window of the server's choosing",
    { usedTokens: 1_500_000, maxTokens: 131072, dynamicContext: true },
    [1, '1.5M/131K', 'Context usage: 1.5M of 131K tokens', ['Configured Context Size: Dynamic', 'Used Context: 1.5M']],
  ],
])('%s', (_, props, expected) => {
  expect(said(props)).toEqual(expected)
})
