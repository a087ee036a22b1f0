/*
 * Covers the two decisions that have to agree, whether the server is launched with its draft graph
 * and how many tokens a request asks it to draft, and then the notice about an outdated copy.
 * Storage is passed in, so a map or a failing stub can take its place.
 */
import { expect, test } from 'vitest'
import {
  claimKsrvMtpStaleNotice,
  ksrvMtpLaunchArgs,
  ksrvMtpRequestFields,
  normalizeNumAssistantTokens,
  resolveKsrvMtpLaunch,
} from './draftDecoding.ts'

// Each row names just what differs from a complete, capable model. Only an existing folder without
// the graph is stale; a missing folder still gets the draft path.
test.each([
  ['a complete copy', { deviceId: 'GPU.0' }, { draftModelPath: '.', stale: false }],
  [
    'a first download',
    { deviceId: 'GPU', folderExists: false, mtpGraphExists: false },
    { draftModelPath: '.', stale: false },
  ],
  ['a copy older than the graph', { deviceId: 'CPU', mtpGraphExists: false }, { stale: true }],
  ['an NPU', { deviceId: 'NPU', mtpGraphExists: false }, { stale: false }],
  ['a model without a graph', { deviceId: 'GPU.0', enableMtp: false }, { stale: false }],
])('the launch decides on drafts for %s', (_, options, launch) => {
  expect(resolveKsrvMtpLaunch({ enableMtp: true, folderExists: true, mtpGraphExists: true, ...options })).toEqual(
    launch,
  )
})

test('a draft path reaches the command line, without the prefix cache', () => {
  expect([ksrvMtpLaunchArgs('.'), ksrvMtpLaunchArgs(undefined)]).toEqual([
    ['--draft_model_path', '.', '--enable_prefix_caching', 'false'],
    [],
  ])
})

test('a request states a count that the server takes, and only to a model that drafts', () => {
  // Whatever isn't a finite number, even '4', becomes the default 2; 4.6 rounds to 5, and 0 and
  // 1000 are drawn to the bounds 1 and 16.
  expect([undefined, null, '4', Number.NaN, 4.6, 0, 1000].map(normalizeNumAssistantTokens)).toEqual([
    2, 2, 2, 2, 5, 1, 16,
  ])
  expect([ksrvMtpRequestFields(true), ksrvMtpRequestFields(true, 4), ksrvMtpRequestFields(false, 4)]).toEqual([
    { num_assistant_tokens: 2 },
    { num_assistant_tokens: 4 },
    {},
  ])
})

test('an outdated copy is pointed out once a model, also when nothing can be stored', () => {
  const held = new Map<string, string>()
  const storage = {
    getItem: (key: string) => held.get(key) ?? null,
    setItem: (key: string, text: string) => void held.set(key, text),
  }
  const refuse = () => {
    throw new Error('full')
  }
  // The second 'a/b' finds the mark that the first one stored; without an id nothing is claimed.
  expect(['a/b', 'a/b', 'a/c', undefined].map((id) => claimKsrvMtpStaleNotice(id, storage))).toEqual([
    true,
    false,
    true,
    false,
  ])
  // The error from `getItem` is swallowed, and the claim still succeeds.
  expect(claimKsrvMtpStaleNotice('a/b', { getItem: refuse, setItem: refuse })).toBe(true)
})
