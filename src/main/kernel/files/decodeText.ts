/** Text in UTF-8, or in whatever other encoding its letters speak for. */
import { isUtf8 } from 'node:buffer'
import { detect } from 'chardet'

/** Enough to tell encodings apart. */
const SAMPLE_BYTES = 64 * 1024

export function decodeText(bytes: Buffer): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder('utf-16le').decode(bytes)
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return new TextDecoder('utf-16be').decode(bytes)
  const text = new TextDecoder().decode(bytes)
  if (isUtf8(bytes) || isMostlyWhole(text)) return text
  // Until the first letter that isn't ASCII all of them look alike.
  const start = bytes.findIndex((byte) => byte > 0x7f)
  return new TextDecoder(detect(bytes.subarray(start, start + SAMPLE_BYTES)) ?? 'windows-1252').decode(bytes)
}

/** A log may hold a few broken bytes among its letters. What isn't UTF-8 at all has hardly a letter right. */
function isMostlyWhole(text: string): boolean {
  let broken = 0
  let whole = 0
  for (let at = 0; at < text.length; at += 1) {
    const code = text.charCodeAt(at)
    if (code === 0xfffd) broken += 1
    else if (code > 0x7f) whole += 1
  }
  return 10 * broken < whole
}
