/** Text and Markdown files, in UTF-8 or in whatever older encoding their letters speak for. */
import { isUtf8 } from 'node:buffer'
import { detect } from 'chardet'

/** Enough to tell encodings apart. */
const SAMPLE_BYTES = 64 * 1024

export function readPlainText(bytes: Buffer): string {
  const text = new TextDecoder(findEncoding(bytes)).decode(bytes)
  if (text.includes('\0')) throw new Error('Binary data')
  return text
}

function findEncoding(bytes: Buffer): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le'
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be'
  if (isUtf8(bytes)) return 'utf-8'
  // Until the first letter that isn't ASCII all of them look alike.
  const start = bytes.findIndex((byte) => byte > 0x7f)
  return detect(bytes.subarray(start, start + SAMPLE_BYTES)) ?? 'windows-1252'
}
