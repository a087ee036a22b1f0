/*
 * Feeds `exitFailure` the exit code and last output of a server and checks the message. Code
 * 3221225781 is 0xc0000135 and decides alone; the other rows share code 1, so their output makes
 * the difference.
 */
import { expect, test } from 'vitest'
import { exitFailure } from './loadFailures.ts'

test.each([
  [1, '', /exited unexpectedly \(code 1\)\. .+ running out of memory/],
  [3221225781, '', /^Model failed to load: Windows lacks a library .+ Visual C\+\+ Redistributable/],
  [1, 'gguf_init_from_reader: failed to read key-value pairs', /is damaged or incomplete/],
  [1, "error loading model: unknown model architecture: 'newest'", /Update llama\.cpp/],
  [1, 'error: invalid argument: --no-mmap', /startup parameter "--no-mmap"/],
])('a server that ends with code %d and "%s" says what helps', (code, output, expected) => {
  expect(exitFailure({ model: 'a/b/c.gguf', contextSize: 8192 }, code, output).message).toMatch(expected)
})
