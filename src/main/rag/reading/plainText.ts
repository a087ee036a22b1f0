/** Text and Markdown files, in UTF-8 or in whatever older encoding their letters speak for. */
import { detect } from 'chardet'
import { isUtf8 } from 'node:buffer'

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
  return isUtf8(bytes) ? 'utf-8' : (detect(bytes.subarray(0, SAMPLE_BYTES)) ?? 'windows-1252')
}
