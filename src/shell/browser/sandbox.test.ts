/*
 * Asks for the sandbox switches on made-up systems, so the outcome depends neither on this
 * machine's kernel nor on who runs the tests.
 */
import { expect, test } from 'vitest'
import { sandboxSwitches, type System } from './sandbox.ts'

const user: System = { platform: 'linux', userId: 1000, read: () => '15000\n', isRootsHelper: () => false }
const NONE = ['--no-sandbox']

// Each row gives only what differs from the ordinary user. The line end in '0\n' has to be trimmed
// before the text equals '0'.
test.each<[string, Partial<System>, string[]]>([
  ['an ordinary user', {}, []],
  ['root', { userId: 0 }, NONE],
  ['a system without namespaces', { read: () => '0\n' }, NONE],
  ['such a system with the helper', { read: () => '0\n', isRootsHelper: () => true }, []],
  ['an older kernel, which says nothing', { read: () => undefined }, []],
  ['Windows', { platform: 'win32', userId: undefined, read: () => '0' }, []],
])('pages are locked in wherever it is possible: %s', (_, system, switches) => {
  expect(sandboxSwitches('/usr/lib/chromium/chromium', { ...user, ...system })).toEqual(switches)
})
