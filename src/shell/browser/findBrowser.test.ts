/*
 * Checks which browser is chosen when the platform, the environment and the installed programs are
 * all handed in. Each row ends with the path to expect, or null when nothing is installed.
 */
import { expect, test } from 'vitest'
import { findBrowser } from './findBrowser.ts'

const linux = { PATH: '/usr/local/bin:/usr/bin' }
const windows = { Path: 'C:\\Windows', ProgramFiles: 'C:\\Program Files', LOCALAPPDATA: 'C:\\Users\\a\\AppData\\Local' }

const chromium = '/usr/bin/chromium'
const own = '/my/browser'
const edge = 'C:\\Program Files\\Microsoft\\Edge\\Application\\msedge.exe'

// In the row where Chromium wins, Chrome lies in the earlier PATH folder, so the kind of browser
// outweighs the order of folders.
test.each<[string, NodeJS.Platform, Record<string, string>, string | undefined, string[], string | null]>([
  ["the user's choice comes first", 'linux', linux, own, [own, chromium], own],
  ["a choice that is gone doesn't stop the search", 'linux', linux, own, [chromium], chromium],
  ['the variable is a choice too', 'linux', { ...linux, ZMBX_BROWSER: own }, undefined, [own, chromium], own],
  ['Chromium wins over Chrome', 'linux', linux, undefined, ['/usr/local/bin/google-chrome', chromium], chromium],
  [
    'one beside the path is found',
    'linux',
    linux,
    undefined,
    ['/opt/google/chrome/chrome'],
    '/opt/google/chrome/chrome',
  ],
  ['nothing is nothing', 'linux', linux, undefined, [], null],
  ['Edge stands in for Chrome on Windows', 'win32', windows, undefined, [edge], edge],
])('%s', (_name, platform, env, setting, installed, found) => {
  // Paths are compared as whole strings, so a row must spell them exactly as the search does,
  // backslashes included.
  expect(findBrowser(setting, { platform, env, isProgram: (path) => installed.includes(path) })).toBe(found)
})
