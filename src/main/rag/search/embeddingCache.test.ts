/*
 * Checks that stored vectors outlive the cache object that wrote them: each test writes through
 * one instance and reads through another opened on the same folder, so the answers come from the
 * files. A text that isn't known has its number in `missing` and leaves its row at zeros.
 */
import { readdirSync, statSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import { EmbeddingCache } from './embeddingCache.ts'

const open = (folder: string) => EmbeddingCache.open(folder, 'maker/model', 2)

async function read(cache: EmbeddingCache, ...texts: string[]) {
  const rows = new Float32Array(2 * texts.length)
  return { missing: await cache.read(texts, rows), rows: [...rows] }
}

test('vectors stay for the next start, in whatever order they are asked for', async () => {
  const folder = temporaryFolder()
  const cache = await open(folder)
  // The second write waits for the first, so `d` lands behind `c`, at place 3.
  await Promise.all([
    cache.add(['a', 'b', 'c'], Float32Array.of(1, 2, 3, 4, 5, 6)),
    cache.add(['d'], Float32Array.of(7, 8)),
  ])
  expect(await read(await open(folder), 'c', 'd', 'new', 'a', 'b', 'b')).toEqual({
    missing: [2],
    rows: [5, 6, 7, 8, 0, 0, 1, 2, 3, 4, 3, 4],
  })
})

test.each(['hashes', 'vectors'])('after a crash that cut the %s the rest counts, and more fits in', async (kind) => {
  const folder = temporaryFolder()
  await (await open(folder)).add(['a', 'b'], Float32Array.of(1, 2, 3, 4))
  const file = join(
    folder,
    readdirSync(folder).find((name) => name.endsWith(kind))!,
  )
  // One byte less leaves 63 of 64 bytes of hashes or 15 of 16 of vectors; rounded down, one entry
  // counts.
  truncateSync(file, statSync(file).size - 1)

  const cache = await open(folder)
  expect(await read(cache, 'a', 'b')).toEqual({ missing: [1], rows: [1, 2, 0, 0] })
  await cache.add(['c'], Float32Array.of(5, 6))
  expect(await read(await open(folder), 'a', 'b', 'c')).toEqual({ missing: [1], rows: [1, 2, 0, 0, 5, 6] })
})
