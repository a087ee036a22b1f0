import { expect, test } from 'vitest'
import { createOpener } from './open.ts'
import type { RunTool } from './runTool.ts'

function record(code = 0) {
  const runs: string[][] = []
  const run: RunTool = async (program, args) => {
    runs.push([program, ...args])
    return { code, stdout: '', stderr: '' }
  }
  return { run, runs }
}

const ODD = 'https://example.org/?a="&calc.exe&b=$(x)'

test.each<[NodeJS.Platform, string[][]]>([
  [
    'linux',
    [
      ['xdg-open', ODD],
      [
        'busctl',
        '--user',
        'call',
        'org.freedesktop.FileManager1',
        '/org/freedesktop/FileManager1',
        'org.freedesktop.FileManager1',
        'ShowItems',
        'ass',
        '1',
        'file:///a/b%22%20&c.png',
        '',
      ],
    ],
  ],
  [
    'win32',
    [
      ['rundll32.exe', 'url.dll,FileProtocolHandler', ODD],
      ['explorer.exe', '/select,', '/a/b" &c.png'],
    ],
  ],
])('on %s an address or a path stays one argument', (platform, expected) => {
  const { run, runs } = record()
  const opener = createOpener(platform, run)
  opener.openExternal(ODD)
  opener.revealFileInFolder('/a/b" &c.png')
  expect(runs).toEqual(expected)
})

test('a file that nobody opens says so', async () => {
  expect(await createOpener('linux', record(0).run).openFileWithSystem('/a')).toBe('')
  expect(await createOpener('linux', record(3).run).openFileWithSystem('/a')).toBe('No program could open /a')
  expect(await createOpener('linux', record(127).run).openFileWithSystem('/a')).toContain('xdg-open')
  await expect(createOpener('linux', record(0).run).openDirectory('/nowhere at all')).rejects.toThrow('ENOENT')
})
