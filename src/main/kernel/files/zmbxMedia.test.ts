/*
 * Follows zmbx-media addresses to files and checks what is served or read from there. The tests
 * share one instance over a common folder, in which only two files of ten bytes are written.
 * Resolving an address needs no file, so most of the paths expected here don't exist.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { commonFolder } from '../../../../tests/fakes/tree.ts'
import { createZmbxMedia } from './zmbxMedia.ts'

const root = commonFolder()
const inMedia = (...path: string[]) => join(root, 'media', ...path)
const media = createZmbxMedia({ media: () => join(root, 'media'), games: () => join(root, 'games') })

beforeAll(() => {
  mkdirSync(inMedia(), { recursive: true })
  for (const name of ['film.mp4', 'VOICE.M4A']) writeFileSync(inMedia(name), '0123456789')
})

// URL parsing folds a plain ".." before the path is looked up, so media/../secret becomes /secret
// and stays within the media folder. An encoded slash isn't folded: "..%2Fsecret" arrives as one
// piece and is refused. Without "media" or "games" as host, the host is the first part of the
// path: clips/one.mp4 is clips plus /one.mp4.
test.each([
  ['zmbx-media://media/castle%20gate.png', inMedia('castle gate.png')],
  ['zmbx-media://games/space-dodger/icon.png', join(root, 'games', 'space-dodger', 'icon.png')],
  ['zmbx-media://media/ZMBX_00007_.png?v=1#t', inMedia('ZMBX_00007_.png')],
  ['zmbx-media://clip.mp4', inMedia('clip.mp4')],
  ['zmbx-media://clips/one.mp4', inMedia('clips', 'one.mp4')],
  ['zmbx-media://media/foo.png/', inMedia('foo.png')],
  ['zmbx-media://media/../secret', inMedia('secret')],
  ['zmbx-media://media/..%2Fsecret', undefined],
  ['zmbx-media://..%2F..%2Fsecret', undefined],
  ['zmbx-media://media/clips%2F..%2F..%2Fsecret', undefined],
  ['zmbx-media://media/..notes.png', undefined],
  ['zmbx-media://media/%E0', undefined],
  ['file:///etc/passwd', undefined],
  [undefined, undefined],
])('%s leads to %s', (url, path) => {
  expect(media.getLocalPathFromZmbxMediaUrl(url)).toBe(path)
})

test('the page gets the file behind an address, and nothing for one that leads nowhere', async () => {
  const serve = (path: string) => media.serve({ url: `zmbx-media://media/${path}`, method: 'GET', headers: {} })
  const headers = { 'Access-Control-Allow-Origin': '*' }

  expect(await serve('film.mp4')).toEqual({ status: 200, headers, body: { file: inMedia('film.mp4') } })
  expect(await serve('..%2Fsecret')).toEqual({ status: 404, headers, body: new TextEncoder().encode('Not Found') })
})

// The file is never written: serving answers with the path alone. After end() the address is still
// looked up only among the lent ones, and so gives 404.
test('a file that lies elsewhere can be read as long as it is lent', async () => {
  const path = join(root, 'meeting.wav')
  const { url, end } = media.lendFile(path)
  const serve = () => media.serve({ url, method: 'GET', headers: {} })
  expect(await serve()).toMatchObject({ status: 200, body: { file: path } })
  end()
  expect(await serve()).toMatchObject({ status: 404 })
})

// The ending is lowercased before the lookup, hence audio/mp4 for .M4A. The table has no .mp4, so
// the film falls back to image/png.
test('files become data URIs: sound by its type, anything else as a picture', async () => {
  const base64 = btoa('0123456789')
  expect(await media.readZmbxMediaAsDataUri('zmbx-media://media/VOICE.M4A')).toBe(`data:audio/mp4;base64,${base64}`)
  expect(await media.readZmbxMediaAsDataUri('zmbx-media://media/film.mp4')).toBe(`data:image/png;base64,${base64}`)
  expect(await media.readZmbxMediaAsDataUri('zmbx-media://media/missing.png')).toBeUndefined()
})
