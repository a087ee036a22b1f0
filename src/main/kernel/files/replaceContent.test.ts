/*
 * Tests how a file's content is replaced when the writer is killed, runs out of room or is refused
 * by the system. The writer is a separate Node.js process, because a kill or a file size limit
 * would otherwise hit the test runner. After a kill, `clearUnfinished` or `clearAfterKill` does
 * the recovery, and the tests then compare the folder with what should be left. Two tests skip the
 * kill and lay out its remains by hand, with chosen file times.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, linkSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { readTree, temporaryFolder, writeTree } from '../../../../tests/fakes/tree.ts'
import { clearAfterKill } from './replaceContent.ts'
import { clearUnfinished } from './unfinished.ts'

const SIZE = 5_000_000

/** A program of its own, which can be killed: it fills the file with one letter after another. */
function program(file: string, rounds: number, unfinishedNotes = temporaryFolder()): string {
  // Code passed by `-e` has no file of its own to resolve a relative import from, so it gets the
  // module's full URL.
  const module = pathToFileURL(join(import.meta.dirname, 'replaceContent.ts')).href
  return `
    const { replaceContent } = await import(${JSON.stringify(module)})
    for (let round = 0; round < ${rounds}; round += 1) {
      console.log('next')
      await replaceContent(${JSON.stringify(file)}, Buffer.alloc(${SIZE}, 'bc'[round % 2]), ${JSON.stringify({ keepShared: true, unfinishedNotes })})
    }`
}

test.each([
  ['a file', ['large.txt']],
  ['a file that has two names', ['large.txt', 'same.txt']],
])('%s is whole and alone after whoever changed it was killed', async (_, names) => {
  const folder = temporaryFolder()
  const notes = temporaryFolder()
  const [file, ...others] = names.map((name) => join(folder, name))
  writeFileSync(file, Buffer.alloc(SIZE, 'a'))
  // Both names lead to one file, so a plain rename over the first would leave the second with the
  // old content.
  for (const other of others) linkSync(file, other)
  for (let kill = 0; kill < 10; kill += 1) {
    const writer = spawn(process.execPath, ['--input-type=module', '-e', program(file, 1000, notes)])
    // Waits for 2 chunks of output in the first pass and 11 in the last, so that the kills strike
    // at different points; 1000 rounds give the writer plenty left to do.
    for (let round = 0; round < 2 + kill; round += 1) await once(writer.stdout, 'data')
    writer.kill('SIGKILL')
    // Until the process is gone it could still be writing, and the recovery would race with it.
    await once(writer, 'exit')
    await clearUnfinished(notes, clearAfterKill)
    const content = readFileSync(file)
    // Either letter may have won, so the file is compared with its own first byte repeated: a
    // mixture of two rounds fails.
    expect(content.equals(Buffer.alloc(SIZE, content[0]))).toBe(true)
    expect([readdirSync(folder), readdirSync(notes)]).toEqual([names, []])
  }
})

test('a file that somebody has changed since the kill stays so, and the copy of the old one with it', async () => {
  const folder = temporaryFolder()
  const copy = 'a.txt.before-00000000-0000-0000-0000-000000000000'
  writeTree(folder, { 'a.txt': 'mended', [copy]: 'old' })
  // Dates the copy to 1970, while `a.txt` keeps the time at which it was just written.
  utimesSync(join(folder, copy), 0, 0)
  await clearAfterKill(join(folder, copy))
  expect(readTree(folder)).toEqual({ 'a.txt': 'mended', [copy]: 'old' })
})

test.each([
  ['half of a longer text goes back to the old one', 2, { 'a.txt': 'old' }],
  ['a file of which only a part was copied stays', 0, { 'a.txt': 'old and half' }],
])('%s', async (_, changedAt, expected) => {
  const folder = temporaryFolder()
  const copy = 'a.txt.before-00000000-0000-0000-0000-000000000000'
  writeTree(folder, { 'a.txt': 'old and half', [copy]: 'old' })
  utimesSync(join(folder, copy), 1, 1)
  // The copy is dated 1 second: at 2 the file was changed after it and goes back to `old`, at 0 it
  // wasn't touched since and keeps its text. The copy is gone in both cases.
  utimesSync(join(folder, 'a.txt'), changedAt, changedAt)
  await clearAfterKill(join(folder, copy))
  expect(readTree(folder)).toEqual(expected)
})

test.runIf(process.platform === 'linux').each([
  ['a file', false],
  ['a file that has two names', true],
])('%s stays as it was when there is no room for what is new', (_, isShared) => {
  const folder = temporaryFolder()
  const file = join(folder, 'a.txt')
  writeFileSync(file, 'a'.repeat(3000))
  if (isShared) linkSync(file, join(folder, 'b.txt'))
  // As on a full disk, a part of it can still be written.
  const limited = `trap '' XFSZ; ulimit -f 100; exec "$0" --input-type=module -e "$1"`
  // Bash takes the arguments after the script as `$0` and `$1`, so Node.js replaces the shell and
  // inherits the limit and the ignored signal. Thus a write beyond the limit fails with `EFBIG`
  // instead of ending the process.
  const { stderr } = spawnSync('bash', ['-c', limited, process.execPath, program(file, 1)], { encoding: 'utf8' })
  expect(stderr).toContain('EFBIG')
  expect(readFileSync(file, 'utf8')).toBe('a'.repeat(3000))
  expect(readdirSync(folder)).toEqual(isShared ? ['a.txt', 'b.txt'] : ['a.txt'])
})

test.runIf(process.platform === 'linux')('a program that runs is refused, and no copy of it stays', async () => {
  const folder = temporaryFolder()
  const names = ['same', 'sleep'].map((name) => join(folder, name))
  copyFileSync('/bin/sleep', names[0])
  linkSync(names[0], names[1])
  const running = spawn(names[0], ['1000'])
  // Only from here on does the system treat the file as a running program.
  await once(running, 'spawn')
  const { stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', program(names[0], 1)], {
    encoding: 'utf8',
  })
  // Comes before the checks, so that a failing one doesn't leave the program asleep for 1000
  // seconds.
  running.kill()
  expect(stderr).toContain('ETXTBSY')
  expect(readdirSync(folder)).toEqual(['same', 'sleep'])
})
