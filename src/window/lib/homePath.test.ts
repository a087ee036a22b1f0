/*
 * Checks when the home folder is shortened to "~", with either separator and with no home folder
 * known.
 */
import { expect, test } from 'vitest'
import { homePath } from './homePath.ts'

// "/home/mette" begins with "/home/me" but isn't inside it, so it must stay whole.
test.each([
  ['/home/me', '/home/me/work/notes', '~/work/notes'],
  ['/home/me', '/home/me', '~'],
  ['/home/me', '/home/mette/work', '/home/mette/work'],
  ['C:\\Users\\me', 'C:\\Users\\me\\work', '~\\work'],
  [undefined, '/srv/work', '/srv/work'],
])('at home in %s, %s is shown as %s', (homeFolder, path, shown) => {
  globalThis.envVars = { ...globalThis.envVars, homeFolder }
  expect(homePath(path)).toBe(shown)
})
