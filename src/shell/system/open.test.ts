/*
 * Checks which program is started for an address, file or folder, and how its exit code becomes a
 * message. The runners only note their calls and give a fixed answer, so nothing is opened.
 */
import { expect, test } from 'vitest'
import { createOpener } from './open.ts'
import type { RunTool } from './runTool.ts'

/**
 * `code` is the exit code of each run. Only 3 comes with an error text, of the kind that must not
 * reach the user.
 */
function record(code = 0) {
  const runs: string[][] = []
  const run: RunTool = async (program, args) => {
    runs.push([program, ...args])
    return { code, stdout: '', stderr: code === 3 ? 'xdg-open: 882: lynx: not found' : '' }
  }
  return { run, runs }
}

/**
 * Quotes, ampersands and a dollar bracket would mean something to a shell or to PowerShell.
 */
const ODD = 'https://example.org/?a="&calc.exe&b=$(x)'

test('on Linux an address or a path stays one argument', () => {
  const { run, runs } = record()
  const opener = createOpener('linux', run)
  opener.openExternal(ODD)
  opener.revealFileInFolder('/a/b" &c.png')
  // Nothing is awaited, because both calls reach `run` before they return. The path turns into a
  // file address, with the quote as %22 and the space as %20.
  expect(runs).toEqual([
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
  ])
})

test('on Windows an address never becomes code, and a path with a comma stays whole', async () => {
  const runs: unknown[] = []
  const opener = createOpener('win32', async (program, args, options) => {
    // For PowerShell it notes whether the address got into the arguments, and the environment that
    // should carry it instead.
    runs.push(program === 'explorer.exe' ? [args, options] : [args.join(' ').includes('calc'), options?.env])
    return { code: 1, stdout: '', stderr: 'Dazu gibt es kein Programm' }
  })
  expect(await opener.openFileWithSystem(ODD)).toBe('Dazu gibt es kein Programm')
  opener.revealFileInFolder('C:\\a,b &c.png')
  expect(runs).toEqual([
    [false, { ZMBX_DATA: JSON.stringify({ place: ODD }) }],
    [['/select,', '"C:\\a,b &c.png"'], { opensWindow: true }],
  ])
})

test('a file that nobody opens says so', async () => {
  expect(await createOpener('linux', record(0).run).openFileWithSystem('/a')).toBe('')
  // Code 3 gives the opener's own sentence in place of the tool's list of browsers.
  expect(await createOpener('linux', record(3).run).openFileWithSystem('/a')).toBe('No program could open /a')
  expect(await createOpener('linux', record(127).run).openFileWithSystem('/a')).toContain('xdg-open')
  // The folder is looked up first, so a missing one rejects before any program is run.
  await expect(createOpener('linux', record(0).run).openDirectory('/nowhere at all')).rejects.toThrow('ENOENT')
})
