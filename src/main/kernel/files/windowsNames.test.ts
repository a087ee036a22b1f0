/*
 * Passes the platform in, so both outcomes are checked on whatever system the tests run.
 */
import { expect, test } from 'vitest'
import { assertNameFitsSystem } from './windowsNames.ts'

test.each([
  ['notes/Report: Q3.md', `the character ":" isn't allowed`],
  ['src\\nul', 'the name of a device'],
  ['con.txt', 'the name of a device'],
  ['notes./a.txt', "can't end in a dot"],
  ['a ', "can't end in a dot or a blank"],
])('Windows refuses %j and says why', (path, reason) => {
  expect(() => assertNameFitsSystem(path, 'win32')).toThrow(reason)
  expect(() => assertNameFitsSystem(path, 'linux')).not.toThrow()
})

// A device's name must be followed by a dot or the end: com10 has a digit too many, lpt has none.
// The parts "." and ".." may end in a dot.
test.each(['../console/.env', './com10/lpt.md', 'nullable.ts', ''])('Windows takes %j', (path) => {
  expect(() => assertNameFitsSystem(path, 'win32')).not.toThrow()
})
