/*
 * Checks which explanation an exit code leads to when the server has left no output, for two
 * codes.
 */
import { expect, test } from 'vitest'
import { exitMessage } from './modelServer.ts'

test.each([
  [1, /exited unexpectedly \(code 1\)\. .+ running out of memory/],
  [3221225781, /^Model failed to load: Windows lacks a library .+ Visual C\+\+ Redistributable/],
])('a server that ends with code %d says what helps', (code, expected) => {
  expect(exitMessage({ model: 'a/b/c.gguf', contextSize: 8192 }, code, '')).toMatch(expected)
})
