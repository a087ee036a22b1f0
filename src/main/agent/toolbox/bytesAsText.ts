/** Files as letters that become the same bytes again, so that nothing is lost but what is meant to change. */
import { isUtf8 } from 'node:buffer'
import { encodeText, encodingOf } from '../../kernel/files/decodeText.ts'

/** Nothing for UTF-8, and for what is no text. */
export function olderText(bytes: Buffer) {
  const encoding = encodingOf(bytes) ?? 'utf-8'
  if (encoding === 'utf-8') return undefined
  const text = new TextDecoder(encoding, { ignoreBOM: true }).decode(bytes)
  const bytesOf = (changed: string) => encodeText(changed, encoding)
  return bytesOf(text)?.equals(bytes) ? { text, encoding, bytesOf } : undefined
}

/** Commands of the sandbox take each file for text, also pictures: of what is none, each byte is a letter. */
export function textOfBytes(bytes: Buffer): { text: string; bytesOf(text: string): Buffer | undefined } {
  if (isUtf8(bytes)) return { text: bytes.toString(), bytesOf: (text) => Buffer.from(text) }
  const bytesOf = (text: string) => (/[^\0-\xff]/.test(text) ? undefined : Buffer.from(text, 'latin1'))
  return olderText(bytes) ?? { text: bytes.toString('latin1'), bytesOf }
}
