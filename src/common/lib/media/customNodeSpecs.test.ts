/*
 * Specs are parsed into ids or refused with an exact message, and ids that skipped the parser go
 * through the same checks.
 */
import { expect, test } from 'vitest'
import { assertSafeCustomNodeRepoId, parseCustomNodeSpec } from './customNodeSpecs.ts'

const commit = 'd2318ad140582c6d0b68c51df342319b502006ed'

// A string stands for the expected error, an object for the parsed id. Only `.` and `..`
// themselves are refused, so `..foo` passes, and an empty ref after `@` is left out of the id. A
// blank alone is forgiven; `re po;$(x)` fails for its other characters.
test.each([
  [`owner/nodes@${commit}`, { username: 'owner', repoName: 'nodes', gitRef: commit }],
  ['owner/ nodes', { username: 'owner', repoName: 'nodes' }],
  ['owner/..foo@', { username: 'owner', repoName: '..foo' }],
  ['owner/repo/extra', 'Could not extract comfyUI node description from owner/repo/extra'],
  ['owner/repo@a@b', 'Could not extract comfyUI node description from owner/repo@a@b'],
  ['../repo', 'Invalid custom node username'],
  ['owner/..', 'Invalid custom node repository name'],
  ['owner/re po;$(x)', 'Invalid custom node repository name'],
  ['owner/repo@-b', 'Invalid custom node git ref'],
  ['owner/repo@a$b', 'Invalid custom node git ref'],
])('%s', (spec, expected) => {
  if (typeof expected === 'string') expect(() => parseCustomNodeSpec(spec)).toThrow(new Error(expected))
  else expect(parseCustomNodeSpec(spec)).toEqual(expected)
})

test('an id from outside is checked as well', () => {
  expect(() => assertSafeCustomNodeRepoId(null)).toThrow('Invalid custom node id')
  expect(() => assertSafeCustomNodeRepoId({ username: 'a', repoName: 3 })).toThrow(
    'Invalid custom node repository name',
  )
  expect(() => assertSafeCustomNodeRepoId({ username: 'a', repoName: 'b', gitRef: '' })).not.toThrow()
})
