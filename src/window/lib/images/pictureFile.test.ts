/*
 * Makes small pictures with sharp, spoils or enriches some, and checks what examinePicture tells
 * from their bytes. Cases pass through `examine`, which wraps the bytes in a Blob that claims to
 * be a JPEG. So a right type in the result can't stem from the claim. The tables cover pictures
 * that are accepted and files that are refused.
 */
import sharp, { type Sharp } from 'sharp'
import { expect, test } from 'vitest'
import { examinePicture } from './pictureFile.ts'

/**
 * A function, because sharp's format and metadata calls change the instance they are called on;
 * each case needs its own.
 */
const picture = () => sharp({ create: { width: 64, height: 64, channels: 3, background: 'teal' } })
const place = { exif: { IFD3: { GPSLatitude: '52/1 31/1 0/1' } } }
const xmp = '<x:xmpmeta xmlns:x="adobe:ns:meta/"><GPS>52,31N</GPS></x:xmpmeta>'

async function examine(made: Sharp | Buffer, change = (bytes: Buffer): Buffer => bytes, type = 'image/jpeg') {
  const bytes = change(Buffer.isBuffer(made) ? made : await made.toBuffer())
  return examinePicture(new Blob([new Uint8Array(bytes)], { type }))
}

// WebP, GIF and AVIF are not searched for metadata, so they count as not bare even when nothing
// was added.
test.each([
  ['a plain JPEG', picture().jpeg(), { type: 'image/jpeg', isBare: true }],
  ['a photo with its place', picture().jpeg().withExif(place.exif), { type: 'image/jpeg', isBare: false }],
  ['one that tells it in another way', picture().jpeg().withXmp(xmp), { type: 'image/jpeg', isBare: false }],
  ['a WebP', picture().webp(), { type: 'image/webp', isBare: false }],
  ['a PNG', picture().png(), { type: 'image/png', isBare: true }],
  ['a PNG with its place', picture().png().withExif(place.exif), { type: 'image/png', isBare: false }],
  ['a GIF', picture().gif(), { type: 'image/gif', isBare: false }],
  ['an AVIF', picture().avif(), { type: 'image/avif', isBare: false }],
])('%s called .jpg is known by its bytes', async (_name, made, look) => {
  expect(await examine(made)).toEqual(look)
})

const half = (bytes: Buffer) => bytes.subarray(0, bytes.length / 2)

// The Artist tag holds the bytes of a JPEG's end marker. They lie inside a segment that is skipped
// by its length, so they must not pass for the end of the halved picture.
test.each([
  ['half a JPEG', picture().jpeg(), 'damaged'],
  [
    'half a JPEG with a whole small one in it',
    picture()
      .jpeg()
      .withExif({ IFD0: { Artist: '\xff\xd9' } }),
    'damaged',
  ],
  ['half a PNG', picture().png(), 'damaged'],
  ['half a WebP', picture().webp(), 'damaged'],
  ['a web page', Buffer.from('<html>Sign in to see this picture, or go back.</html>'), 'damaged'],
  ['nothing', Buffer.alloc(0), 'damaged'],
  ['a photo of some phones', Buffer.from('\0\0\0\x18ftypheic\0\0\0\0mif1heic'.repeat(2), 'latin1'), 'JPEG'],
  ['a scan', picture().tiff(), 'JPEG'],
])('%s is refused with the reason', async (name, made, reason) => {
  // The name decides whether the bytes are cut: a case that is renamed and no longer starts with
  // "half" is examined whole.
  await expect(examine(made, name.startsWith('half') ? half : undefined)).rejects.toThrow(reason)
})

// The first end marker stands at half the length, so the picture is whole but not bare.
test('what follows a picture in its file goes nowhere either', async () => {
  const doubled = (bytes: Buffer) => Buffer.concat([bytes, bytes])
  expect(await examine(picture().jpeg(), doubled)).toEqual({ type: 'image/jpeg', isBare: false })
})
