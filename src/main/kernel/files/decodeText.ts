/** Text in UTF-8, or in whatever other encoding its letters speak for. */
import { isUtf8 } from 'node:buffer'
import { detect } from 'chardet'

/** Enough to tell encodings apart. */
const SAMPLE_BYTES = 64 * 1024
/** Encodings in which each letter takes two bytes, by the mark that such a file begins with. */
const WIDE_LETTERS: Record<string, string> = { fffe: 'utf-16le', feff: 'utf-16be' }

/** Nothing for bytes that are no text; they may be those of a whole model, so they are only glanced at. */
export function decodeText(bytes: Buffer): string | undefined {
  const encoding = encodingOf(bytes)
  const text = encoding && new TextDecoder(encoding).decode(bytes)
  return text?.includes('\0') ? undefined : text
}

/** Nothing for bytes that can't be text. */
export function encodingOf(bytes: Buffer): string | undefined {
  const wide = WIDE_LETTERS[bytes.toString('hex', 0, 2)]
  if (wide) return wide
  if (bytes.includes(0)) return undefined
  if (isUtf8(bytes) || isMostlyWhole(new TextDecoder().decode(bytes))) return 'utf-8'
  // Until the first letter that isn't ASCII all of them look alike.
  const start = bytes.findIndex((byte) => byte > 0x7f)
  const guess = detect(bytes.subarray(start, start + SAMPLE_BYTES))
  // Two or three bytes look like anything, but the wide ones would hold zeros.
  return guess && !/^UTF-(16|32)/.test(guess) ? guess : 'windows-1252'
}

/** The way back: nothing when the encoding lacks one of the letters. */
export function encodeText(text: string, encoding: string): Buffer | undefined {
  if (encoding === 'utf-16le') return Buffer.from(text, 'utf16le')
  if (encoding === 'utf-16be') return Buffer.from(text, 'utf16le').swap16()
  const letters = lettersOf(encoding)
  const bytes = Buffer.alloc(2 * text.length)
  let length = 0
  for (const letter of text) {
    const own = letters.get(letter)
    if (!own) return undefined
    for (const byte of own) bytes[length++] = byte
  }
  return bytes.subarray(0, length)
}

/** Each letter of one or two bytes: the system only knows the way from bytes to letters. */
function lettersOf(encoding: string): Map<string, number[]> {
  const decoder = new TextDecoder(encoding)
  const letters = new Map<string, number[]>()
  for (let first = 0; first < 256; first += 1) {
    const letter = decoder.decode(Uint8Array.of(first))
    if (letter !== '\ufffd') letters.set(letter, [first])
    else for (let second = 0x40; second < 256; second += 1) addPair(first, second)
  }
  return letters

  function addPair(...pair: [number, number]) {
    const letter = decoder.decode(Uint8Array.from(pair))
    if ([...letter].length === 1 && letter !== '\ufffd' && !letters.has(letter)) letters.set(letter, pair)
  }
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
