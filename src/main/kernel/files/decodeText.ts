/** Text in UTF-8, or in whatever other encoding its letters speak for. */
import { isUtf8 } from 'node:buffer'
import { detect } from 'chardet'

/** Enough to tell encodings apart. */
const SAMPLE_BYTES = 64 * 1024
/** Encodings in which each letter takes two bytes, by the mark that such a file begins with. */
const WIDE_LETTERS: Record<string, string> = { fffe: 'utf-16le', feff: 'utf-16be' }

/** Nothing for bytes that are no text; they may be those of a whole model, so they are only glanced at. */
export function decodeText(bytes: Buffer): string | undefined {
  const wide = WIDE_LETTERS[bytes.toString('hex', 0, 2)]
  if (wide) {
    const text = new TextDecoder(wide).decode(bytes)
    return text.includes('\0') ? undefined : text
  }
  if (bytes.includes(0)) return undefined
  const text = new TextDecoder().decode(bytes)
  if (isUtf8(bytes) || isMostlyWhole(text)) return text
  // Until the first letter that isn't ASCII all of them look alike.
  const start = bytes.findIndex((byte) => byte > 0x7f)
  const guess = detect(bytes.subarray(start, start + SAMPLE_BYTES))
  // Two or three bytes look like anything, but the wide ones would hold zeros.
  return new TextDecoder(guess && !/^UTF-(16|32)/.test(guess) ? guess : 'windows-1252').decode(bytes)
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
