/*
 * Tests zmbx-media addresses against real files in a temporary folder: the path an address leads
 * to, the bytes a range gets, and the data URI made of a file. The file named secret lies beside
 * the media folder, so an address that climbed out would find something to read.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createZmbxMedia } from './zmbxMedia.ts'

const root = mkdtempSync(join(tmpdir(), 'zmbx-media-'))
const inMedia = (...path: string[]) => join(root, 'media', ...path)
const media = createZmbxMedia({ media: () => join(root, 'media'), games: () => join(root, 'games') })

beforeAll(() => {
  mkdirSync(inMedia('clips'), { recursive: true })
  writeFileSync(join(root, 'secret'), 'secret')
  for (const name of ['film.mp4', 'VOICE.M4A']) writeFileSync(inMedia(name), '0123456789')
})
afterAll(() => rmSync(root, { recursive: true }))

// The URL parser resolves a plain "../" itself, so that address stays inside media. An encoded one
// survives until decoding and fails the containment check, as does ..notes.png, because its
// relative path starts with two dots. Nothing here needs to exist: resolving doesn't look at the
// disk.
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

async function request(path: string, range?: string) {
  const headers: Record<string, string> = range ? { Range: range } : {}
  const { status, headers: answered, body } = await media.serve({ url: `zmbx-media://media/${path}`, method: 'GET', headers })
  return [status, answered['Content-Range'], new TextDecoder().decode(body)]
}

// The film has ten bytes, so its last index is 9: 8-20 is cut to 8-9, and -4 starts at 10 - 4 = 6.
// A start of 10 lies past the end.
test.each([
  [undefined, [200, undefined, '0123456789']],
  ['bytes=0-', [206, 'bytes 0-9/10', '0123456789']],
  ['bytes=3-5', [206, 'bytes 3-5/10', '345']],
  ['bytes=8-20', [206, 'bytes 8-9/10', '89']],
  ['bytes=-4', [206, 'bytes 6-9/10', '6789']],
  ['bytes=10-', [416, 'bytes */10', '']],
  ['bytes=0-1,4-5', [200, undefined, '0123456789']],
])('a player that asks for %s gets that part', async (range, answer) => {
  expect(await request('film.mp4', range)).toEqual(answer)
})

test('addresses that lead nowhere are not found; a missing file fails the request', async () => {
  const notFound = [404, undefined, 'Not Found']
  expect(await request('..%2Fsecret')).toEqual(notFound)
  // This folder exists, but only a regular file is served.
  expect(await request('clips')).toEqual(notFound)
  await expect(request('missing.png')).rejects.toThrow('ENOENT')
})

test('files become data URIs: sound by its type, anything else as a picture', async () => {
  const base64 = btoa('0123456789')
  expect(await media.readZmbxMediaAsDataUri('zmbx-media://media/VOICE.M4A')).toBe(`data:audio/mp4;base64,${base64}`)
  // The table for models has no .mp4, so the film falls back to image/png.
  expect(await media.readZmbxMediaAsDataUri('zmbx-media://media/film.mp4')).toBe(`data:image/png;base64,${base64}`)
  expect(await media.readZmbxMediaAsDataUri('zmbx-media://media/missing.png')).toBeUndefined()
})
