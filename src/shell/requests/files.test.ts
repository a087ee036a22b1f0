/*
 * Checks how a range header becomes a piece of a file, and that only regular files are answered.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/fakes/tree.ts'
import { answerWithFile, findPiece } from './files.ts'

const MIB = 1024 * 1024

// The last byte named is included, so `2-4` is 3 bytes; `-3` counts from the end, so 10 bytes
// start at 7. `undefined` means that the header is passed over.
test.each([
  ['bytes=0-', 10, { start: 0, length: 10 }],
  ['bytes=0-', 2048 * MIB, { start: 0, length: 4 * MIB }],
  ['bytes=5-', 10, { start: 5, length: 5 }],
  ['bytes=2-4', 10, { start: 2, length: 3 }],
  ['bytes=2-400', 10, { start: 2, length: 8 }],
  ['bytes=-3', 10, { start: 7, length: 3 }],
  ['bytes=-30', 10, { start: 0, length: 10 }],
  ['bytes=10-', 10, 'unsatisfiable'],
  ['bytes=0-', 0, 'unsatisfiable'],
  ['bytes=0-1,4-5', 10, undefined],
  ['bytes=-', 10, undefined],
  ['lines=1-2', 10, undefined],
])('%s of %i bytes', (range, size, piece) => {
  expect(findPiece(range, size)).toEqual(piece)
})

test.runIf(process.platform !== 'win32')('a pipe that nobody writes to is no file', async () => {
  const pipe = join(temporaryFolder(), 'film.mp4')
  execFileSync('mkfifo', [pipe])
  // Opening the pipe would wait for a writer, so the 404 must come first.
  expect((await answerWithFile(pipe, {})).status).toBe(404)
})
