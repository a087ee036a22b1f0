/*
 * Checks with files in temporary folders how a model id leads to a path, and in which order
 * projectors are offered.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder, writeTree } from '../../../../../tests/fakes/tree.ts'
import { encodeGgufMetadata } from '../../../../common/lib/vram/ggufWriter.ts'
import { existingModelFile, findProjectors } from './modelFiles.ts'

test.each([
  ['a downloaded one', 'maker/tiny/q4/tiny.gguf', 'maker---tiny/q4/tiny.gguf'],
  ['one that the user put there', 'mine.gguf', 'mine.gguf'],
  ['one in a folder of the user', 'from a friend/big/mine.gguf', 'from a friend/big/mine.gguf'],
])('a model that the folder holds is found: %s', (_, id, path) => {
  // `maker/tiny/q4/tiny.gguf` is found under `maker---tiny`; the other ids are found at the path
  // they spell out.
  const folder = writeTree(temporaryFolder(), { [path]: '' })
  expect(existingModelFile(folder, id)).toBe(join(folder, path))
})

test('of several projectors in a folder the one that was made for the model comes first', async () => {
  const folder = temporaryFolder()
  const place = (name: string, key: string, value: number) => {
    const bytes = encodeGgufMetadata([[key, { type: 'u32', value }]])
    writeFileSync(join(folder, name), bytes)
    return join(folder, name)
  }
  const model = place('chat.gguf', 'qwen3.embedding_length', 2048)
  // By name this one would come first, but its 4096 differs from the model's 2048, so
  // `mmproj-b.gguf` with 2048 overtakes it.
  const other = place('mmproj-a.gguf', 'clip.vision.projection_dim', 4096)
  const own = place('mmproj-b.gguf', 'clip.vision.projection_dim', 2048)
  expect(await findProjectors(model)).toEqual([own, other])
})
