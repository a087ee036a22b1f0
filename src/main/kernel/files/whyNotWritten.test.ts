/*
 * The same code gets another reason by system call and platform: EPERM means "in use" only for a
 * rename on Windows.
 */
import { expect, test } from 'vitest'
import { whyNotWritten } from './whyNotWritten.ts'

test.each([
  ['EPERM', 'rename', 'win32', 'file/in-use'],
  ['EBUSY', 'unlink', 'win32', 'file/in-use'],
  ['EPERM', 'open', 'win32', 'file/no-right'],
  ['EPERM', 'rename', 'linux', 'file/no-right'],
] as const)('%s of %s on %s means %s', (code, syscall, platform, expected) => {
  expect(whyNotWritten(Object.assign(new Error(code), { code, syscall }), platform)).toEqual({ code: expected })
})
