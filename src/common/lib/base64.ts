/**
 * Base64 for large byte arrays in either process. `btoa` and `atob` go through a text of one character a byte, which
 * takes several times as long, and what else the platforms offer differs between them.
 */
const ALPHABET = new TextEncoder().encode('ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/')
const PADDING = '='.charCodeAt(0)

const VALUES = new Uint8Array(256)
ALPHABET.forEach((code, value) => (VALUES[code] = value))

export function bytesToBase64(bytes: Uint8Array): string {
  const codes = new Uint8Array(Math.ceil(bytes.length / 3) * 4)
  const rest = bytes.length % 3
  const whole = bytes.length - rest
  let out = 0
  for (let at = 0; at < whole; at += 3, out += 4) {
    writeGroup(codes, out, (bytes[at] << 16) | (bytes[at + 1] << 8) | bytes[at + 2])
  }
  if (rest > 0) {
    writeGroup(codes, out, (bytes[whole] << 16) | (rest === 2 ? bytes[whole + 1] << 8 : 0))
    codes.fill(PADDING, out + rest + 1)
  }
  return new TextDecoder().decode(codes)
}

function writeGroup(codes: Uint8Array, at: number, group: number): void {
  codes[at] = ALPHABET[group >> 18]
  codes[at + 1] = ALPHABET[(group >> 12) & 63]
  codes[at + 2] = ALPHABET[(group >> 6) & 63]
  codes[at + 3] = ALPHABET[group & 63]
}

/** Takes the padded form only, as `bytesToBase64` writes it. */
export function base64ToBytes(text: string): Uint8Array<ArrayBuffer> {
  const codes = new TextEncoder().encode(text)
  const missing = text.endsWith('==') ? 2 : text.endsWith('=') ? 1 : 0
  const bytes = new Uint8Array((codes.length / 4) * 3 - missing)
  let out = 0
  for (let at = 0; at < codes.length; at += 4) {
    const group =
      (VALUES[codes[at]] << 18) | (VALUES[codes[at + 1]] << 12) | (VALUES[codes[at + 2]] << 6) | VALUES[codes[at + 3]]
    bytes[out++] = group >> 16
    bytes[out++] = group >> 8
    bytes[out++] = group
  }
  return bytes
}
