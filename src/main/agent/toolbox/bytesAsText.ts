/** Commands of the sandbox take each file for text, also pictures, and write it back as a whole. */
import { isUtf8 } from 'node:buffer'
import { encodeText, encodingOf } from '../../kernel/files/decodeText.ts'

/** Letters that become the same bytes again: of what is no text, one for each byte. */
export function textOfBytes(bytes: Buffer): { text: string; bytesOf(text: string): Buffer | undefined } {
  if (isUtf8(bytes)) return { text: bytes.toString(), bytesOf: (text) => Buffer.from(text) }
  const encoding = encodingOf(bytes) ?? 'utf-8'
  if (encoding !== 'utf-8') {
    const text = new TextDecoder(encoding, { ignoreBOM: true }).decode(bytes)
    if (encodeText(text, encoding)?.equals(bytes)) return { text, bytesOf: (changed) => encodeText(changed, encoding) }
  }
  return {
    text: bytes.toString('latin1'),
    bytesOf: (text) => (/[^\0-\xff]/.test(text) ? undefined : Buffer.from(text, 'latin1')),
  }
}
