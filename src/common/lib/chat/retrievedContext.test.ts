/*
 * Pins the exact text that retrieval adds to a turn: where passages stand in the prompt, and how
 * found locations are merged, ordered and written as source lines. It also tells a declined
 * download apart from a failure. The cases are plain data and share no state.
 */
import { expect, test } from 'vitest'
import { TREVANE_KM_RAG_PREFIX, type RagSourceDocument } from '../../types/rag.ts'
import { createCancellation } from '../appErrors.ts'
import { augmentSystemPrompt, formatRagSources, ragEmbeddingPrepFailure } from './retrievedContext.ts'

test.each([
  [[], false, 'Be brief.'],
  [[], true, 'Be brief.'],
  [
    ['a', 'b'],
    false,
    'Be brief.\n\nUse the following context from your knowledge base to answer the question:\n\na\n\nb',
  ],
  [['a', 'b'], true, `${TREVANE_KM_RAG_PREFIX}\n\nDocument context:\n\na\n\nb\n\n---\n\nBe brief.`],
])('the passages %j (in groups: %s) join the prompt', (contents, useGroupRetrieval, prompt) => {
  expect(augmentSystemPrompt('Be brief.', contents, useGroupRetrieval)).toBe(prompt)
})

/**
 * Without line numbers `lines` stays undefined, and the location then counts as a whole page or
 * file.
 */
const from = (source?: string, pageNumber?: number, ...lines: [from: number, to: number] | []): RagSourceDocument => ({
  metadata: {
    source,
    loc: { pageNumber, lines: lines.length > 0 ? { from: lines[0] ?? 0, to: lines[1] ?? 0 } : undefined },
  },
})

test.each<[string, RagSourceDocument[], string[]]>([
  ['a file without a place', [from('/home/user/docs/handbook.pdf')], ['handbook.pdf']],
  [
    'touching lines become one stretch',
    [from('notes.txt', 1, 5, 8), from('notes.txt', 1, 1, 4)],
    ['notes.txt (Page 1, Lines 1-8)'],
  ],
  [
    'unknown sources come last',
    [{}, from('C:\\a.txt', undefined, 10, 12), from('C:\\a.txt', undefined, 1, 2)],
    ['a.txt (Lines 1-2)', 'a.txt (Lines 10-12)', 'Unknown Source'],
  ],
  [
    'a page as a whole is named once, after its lines',
    [from('a', 2), from('a', 2, 3, 5), from('a', 2), from('a', 4, 0, 9)],
    ['a (Page 2, Lines 3-5)', 'a (Page 2)', 'a (Page 4)'],
  ],
  ['whole groups of one file', [{ metadata: { source: 'a' } }, { metadata: { source: 'a' } }], ['a']],
  ['nothing found', [], ['']],
])('%s', (_, documents, lines) => {
  expect(formatRagSources(documents)).toBe(lines.join('\n'))
})

test('a declined download is no failure', () => {
  expect(ragEmbeddingPrepFailure(createCancellation())).toEqual({ status: 'declined' })
  expect(ragEmbeddingPrepFailure(new Error('disk full'))).toEqual({ status: 'failed', error: 'disk full' })
})
