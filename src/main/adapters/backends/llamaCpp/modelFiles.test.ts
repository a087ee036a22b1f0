import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder, writeTree } from '../../../../../tests/fakes/tree.ts'
import { existingModelFile } from './modelFiles.ts'

test.each([
  ['a downloaded one', 'maker/tiny/q4/tiny.gguf', 'maker---tiny/q4/tiny.gguf'],
  ['one that the user put there', 'mine.gguf', 'mine.gguf'],
  ['one in a folder of the user', 'from a friend/big/mine.gguf', 'from a friend/big/mine.gguf'],
])('a model that the folder holds is found: %s', (_, id, path) => {
  const folder = writeTree(temporaryFolder(), { [path]: '' })
  expect(existingModelFile(folder, id)).toBe(join(folder, path))
})
