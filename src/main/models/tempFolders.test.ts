/*
 * Runs the cleanup on the same files below `models` and `downloads` and on a folder that doesn't
 * exist, then compares what is left on disk.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readTree, temporaryFolder, writeTree } from '../../../tests/fakes/tree.ts'
import { cleanupTempFolders } from './tempFolders.ts'

const unfinished = '0123456789abcdef_tmp'

test('only folders of unfinished downloads go, and only below a folder called models', async () => {
  // Each of the first three misses the pattern by one detail: capital letters, 15 digits instead
  // of 16, a trailing character.
  const kept = ['0123456789ABCDEF_tmp/a', '0123456789abcde_tmp/a', `${unfinished}x/a`, 'owner---repo/a.gguf']
  const files = [`${unfinished}/part`, `LLM/deep/${unfinished}/part`, ...kept]
  const root = writeTree(
    temporaryFolder(),
    Object.fromEntries(files.flatMap((file) => [`models/${file}`, `downloads/${file}`]).map((file) => [file, ''])),
  )
  const lines: string[] = []
  const line = (text: string) => void lines.push(text)
  const log = { info: line, warn: line, error: line }
  for (const folder of ['models', 'downloads', 'gone']) await cleanupTempFolders(join(root, folder), log)

  const left = [
    ...kept.map((file) => `models/${file}`),
    'models/LLM/deep/',
    ...files.map((file) => `downloads/${file}`),
  ]
  expect(Object.keys(readTree(root)).sort()).toEqual(left.sort())
  // One line each for `downloads`, which isn't below `models`, and for `gone`.
  expect(lines.filter((text) => /aborting|does not exist/.test(text))).toHaveLength(2)
})
