/*
 * Checks how versions are ordered, by sign alone, since b7446 against b7500 gives -54 rather than
 * -1.
 */
import { expect, test } from 'vitest'
import { compareVersions } from './compareVersions.ts'

test.each([
  ['0.10.0', '0.9.0', 1],
  ['b7446', 'b7500', -1],
  ['b7446', '7446', 0],
  ['2025.4.0', '2025.4', 0],
  ['2.3.0-nightly', '2.3.0', 0],
  ['1.0.0rc1', '1.0.0', 1],
])('version %s against %s', (a, b, sign) => expect(Math.sign(compareVersions(a, b))).toBe(sign))
