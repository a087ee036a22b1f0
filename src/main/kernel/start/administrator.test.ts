import { expect, test } from 'vitest'
import { isAdministrator } from './administrator.ts'

const groups = (level: string) => `
GROUP INFORMATION
-----------------
BUILTIN\\Administrators                   Alias            S-1-5-32-544  Group used for deny only
Mandatory Label\\${level}
`
const elevated = groups('High Mandatory Level      Label            S-1-16-12288')
const ordinary = groups('Medium Mandatory Level    Label            S-1-16-8192')

test.each([
  ['win32', elevated, true],
  ['win32', ordinary, false],
  ['win32', '', false],
  ['linux', elevated, false],
] as const)('on %s with the groups %j: %s', (platform, text, expected) => {
  expect(isAdministrator(platform, () => text)).toBe(expected)
})
