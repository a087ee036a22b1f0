import { expect, test } from 'vitest'
import { findBrowser } from './findBrowser.ts'

const linux = { PATH: '/usr/local/bin:/usr/bin' }
const windows = { Path: 'C:\\Windows', ProgramFiles: 'C:\\Program Files', LOCALAPPDATA: 'C:\\Users\\a\\AppData\\Local' }

test.each<[string, NodeJS.Platform, Record<string, string>, string | undefined, string[], string | null]>([
  ['the user\'s choice comes first', 'linux', linux, '/my/browser', ['/my/browser', '/usr/bin/chromium'], '/my/browser'],
  ['a choice that is gone doesn\'t stop the search', 'linux', linux, '/my/browser', ['/usr/bin/chromium'], '/usr/bin/chromium'],
  ['the variable is a choice too', 'linux', { ...linux, ZMBX_BROWSER: '/my/browser' }, undefined, ['/my/browser', '/usr/bin/chromium'], '/my/browser'],
  ['Chromium wins over Chrome, wherever they lie on the path', 'linux', linux, undefined, ['/usr/local/bin/google-chrome', '/usr/bin/chromium'], '/usr/bin/chromium'],
  ['a browser beside the path is found', 'linux', linux, undefined, ['/opt/microsoft/msedge/msedge'], '/opt/microsoft/msedge/msedge'],
  ['nothing is nothing', 'linux', linux, undefined, [], null],
  [
    'Edge stands in for Chrome on Windows', 'win32', windows, undefined,
    ['C:\\Program Files/Microsoft/Edge/Application/msedge.exe'], 'C:\\Program Files/Microsoft/Edge/Application/msedge.exe',
  ],
])('%s', (_name, platform, env, setting, installed, found) => {
  expect(findBrowser(setting, { platform, env, isProgram: path => installed.includes(path) })).toBe(found)
})
