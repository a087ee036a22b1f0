/**
 * What an agent reads of a file that isn't plain UTF-8: the text of a document, letters of an older encoding, or that there is
 * no text. Its bytes would fill the model's context and tell it nothing.
 */
import { isUtf8 } from 'node:buffer'
import { posix } from 'node:path'
import { extractMessage } from '../../../common/lib/appErrors.ts'

export type ReadDocumentText = (bytes: Buffer, name: string, type: 'pdf' | 'doc' | 'docx') => Promise<string>

const DOCUMENTS = { '.pdf': 'pdf', '.doc': 'doc', '.docx': 'docx' } as const

export async function readableText(bytes: Buffer, path: string, readDocument: ReadDocumentText): Promise<Buffer> {
  const name = nameOf(path)
  const type = documentType(path)
  if (type && bytes.length > 0) {
    return Buffer.from(await readDocument(bytes, name, type).catch((error) => `[${extractMessage(error)}]`))
  }
  if (isUtf8(bytes) && !bytes.includes(0)) return bytes
  const { decodeText } = await import('../../kernel/files/decodeText.ts')
  return Buffer.from(decodeText(bytes) ?? noText(path, bytes.length))
}

export function noText(path: string, size: number): string {
  return `[${nameOf(path)} holds no text: ${size} bytes of another kind.]`
}

/** Nothing for a file that is no document. */
export function documentType(path: string) {
  return DOCUMENTS[posix.extname(path).toLowerCase() as keyof typeof DOCUMENTS]
}

function nameOf(path: string): string {
  return posix.basename(path.replaceAll('\\', '/'))
}

export const isNeverPlain = (name: string) => NEVER_PLAIN.test(name)
const NEVER_PLAIN = /\.(pdf|docx?|xlsx?|pptx?|od[tsp]|png|jpe?g|gif|webp|zip)$/i

/** A model that has read a letter's text likes to write it back, and all else that is in the document would be lost. */
export function assertHoldsText(path: string) {
  if (!isNeverPlain(path)) return
  throw new Error(
    `Nothing was changed: ${nameOf(path)} holds more than text, and text written there would destroy it. Write a new file beside it, such as a .md or .html, and tell the user.`,
  )
}
