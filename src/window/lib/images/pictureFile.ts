/**
 * What a picture's bytes say of it. Its name and type are only claims: web pages and messengers hand out WebP as `.jpg`, and
 * a browser shows half a picture without a word where a model's server refuses the whole question.
 */
import { failure } from '../../../common/lib/codedTexts.ts'

interface PictureFile {
  /** The true one. */
  type: string
  /** It holds nothing but what is seen: not the place where it was taken, nor how it has to be turned. */
  isBare: boolean
}

type Look = PictureFile & { isWhole: boolean }

const END_OF_JPEG = 0xd9
/** Exif, XMP and what press agencies write about a photo. */
const TOLD_BY_JPEG = [0xe1, 0xed]
const TOLD_BY_PNG = ['eXIf', 'iTXt', 'tEXt', 'zTXt']
/** Phones write the first, scanners the second. No browser shows them. */
const FOREIGN_BRANDS = /^(hei[cfmsx]|hev[cmsx]|mif1|msf1)/

/** Fails, with the reason for the user, for what can't be read as a whole. */
export async function examinePicture(file: Blob): Promise<PictureFile> {
  const look = lookAt(new Uint8Array(await file.arrayBuffer()), file.type)
  if (look === 'foreign') throw failure('picture/foreign-format')
  if (!look?.isWhole) throw failure('picture/damaged')
  return { type: look.type, isBare: look.isBare }
}

function lookAt(bytes: Uint8Array, claimed: string): Look | 'foreign' | undefined {
  const text = (from: number, to: number) => String.fromCharCode(...bytes.subarray(from, to))
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const other = (type: string, isWhole = true): Look => ({ type, isWhole, isBare: false })

  if (bytes[0] === 0xff && bytes[1] === 0xd8) return lookAtJpeg(bytes, view)
  if (text(0, 8) === '\x89PNG\r\n\x1a\n') return lookAtPng(view, text)
  if (text(0, 4) === 'RIFF' && text(8, 12) === 'WEBP')
    return other('image/webp', view.getUint32(4, true) + 8 <= bytes.length)
  if (text(0, 3) === 'GIF') return other('image/gif')
  if (text(0, 2) === 'BM') return other('image/bmp')
  if (text(0, 4) === '\0\0\x01\0') return other('image/x-icon')
  if (text(0, 4) === 'II*\0' || text(0, 4) === 'MM\0*') return 'foreign'
  if (text(4, 8) === 'ftyp') {
    const brands = text(8, Math.min(view.getUint32(0), 64))
    if (brands.includes('avif') || brands.includes('avis')) return other('image/avif')
    if (FOREIGN_BRANDS.test(brands)) return 'foreign'
  }
  return claimed === 'image/svg+xml' ? other(claimed) : undefined
}

/** Smaller pictures stand within it, with ends of their own, and others behind it. */
function lookAtJpeg(bytes: Uint8Array, view: DataView): Look {
  let isBare = true
  let at = 2
  while (at >= 0 && at + 2 <= bytes.length) {
    const marker = bytes[at + 1]!
    if (bytes[at] !== 0xff) at = bytes.indexOf(0xff, at)
    else if (marker === END_OF_JPEG)
      return { type: 'image/jpeg', isWhole: true, isBare: isBare && at + 2 === bytes.length }
    else if (isWithinPixels(marker)) at += marker === 0xff ? 1 : 2
    else {
      if (TOLD_BY_JPEG.includes(marker)) isBare = false
      at = at + 4 <= bytes.length ? at + 2 + view.getUint16(at + 2) : -1
    }
  }
  return { type: 'image/jpeg', isWhole: false, isBare }
}

/** Where it is no marker but a part of the picture, a place to begin again, or filling. */
function isWithinPixels(marker: number): boolean {
  return marker === 0 || marker === 0xff || (marker >= 0xd0 && marker <= 0xd7)
}

function lookAtPng(view: DataView, text: (from: number, to: number) => string): Look {
  let isBare = true
  for (let at = 8; at + 12 <= view.byteLength; at += 12 + view.getUint32(at)) {
    const name = text(at + 4, at + 8)
    if (name === 'IEND') return { type: 'image/png', isWhole: true, isBare }
    if (TOLD_BY_PNG.includes(name)) isBare = false
  }
  return { type: 'image/png', isWhole: false, isBare }
}
