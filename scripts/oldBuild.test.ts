/*
 * Clears one build folder twice, while a process noted there runs and after it has ended.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { readTree, temporaryFolder, writeTree } from '../tests/fakes/tree.ts'
import { clearBuild, noteRun } from './oldBuild.ts'

test('an application that runs keeps the parts that it loads later, and nothing is left after it', async () => {
  const part = 'chunks/undici-Mrui3OOJ.js'
  const files = { '.built-from': 'a', 'main.js': 'a', 'window/index.html': 'a', [part]: 'a' }
  const dist = writeTree(temporaryFolder(), files)
  // A real process, as `clearBuild` asks the system whether the noted number still runs.
  const app = spawn(process.execPath, ['--eval', 'setInterval(() => {}, 1000)'])
  noteRun(dist, app)
  await clearBuild(dist)
  // Only the hashed name and the note outlast the run; folders are never removed.
  expect(readTree(dist)).toEqual({ [`.run-${app.pid}`]: '', [part]: 'a', 'window/': '' })
  app.kill()
  await once(app, 'exit')
  await clearBuild(dist)
  expect(readTree(dist)).toEqual({ 'chunks/': '', 'window/': '' })
})
