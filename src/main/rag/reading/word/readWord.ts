/** Text of Word documents: .docx and the older .doc, told apart by their first bytes, since names often lie. */
import { documentProblems } from '../../../../common/types/rag.ts'
import { DocumentError } from '../documentError.ts'
import { readDocx } from './docx.ts'
import { extractDoc } from './extractDoc.ts'

const ZIP = 0x504b
const COMPOUND_FILE = 0xd0cf
/** Word 1 and 2 wrote plain files. */
const PLAIN_FILES = [0x9ba5, 0xdba5]
/** The first field of a .doc's header, and the flag in it that says that the rest is encrypted. */
const DOC_HEADER = 0xa5ec
const DOC_ENCRYPTED = 0x0100

export async function readWord(bytes: Buffer): Promise<string> {
  const kind = bytes.readUInt16BE(0)
  if (kind === ZIP) return readDocx(bytes)
  if (PLAIN_FILES.includes(kind)) throw new DocumentError(documentProblems.tooOld)
  if (kind !== COMPOUND_FILE) throw new Error('Neither .docx nor .doc')
  if (isProtected(bytes)) throw new DocumentError(documentProblems.protected)
  return readDoc(bytes)
}

async function readDoc(bytes: Buffer): Promise<string> {
  const document = await extractDoc(bytes)
  const parts = [
    document.getHeaders({ includeFooters: false }),
    document.getBody(),
    document.getTextboxes(),
    document.getFootnotes(),
    document.getEndnotes(),
    document.getFooters(),
  ]
  const text = parts.map((part) => part.trim()).join('\n')
  // The library stumbles over two signs: the hyphen that only shows at a line end, and the one that never ends a line.
  return text.replace(/(?<=\p{L})undefined(?=\p{L})/gu, '').replaceAll('\x1e', '-')
}

/** A protected .docx is a compound file too, with the encrypted document inside. */
function isProtected(bytes: Buffer): boolean {
  if (bytes.includes(Buffer.from('EncryptedPackage', 'utf16le'))) return true
  for (let sector = 512; sector + 12 <= bytes.length; sector += 512) {
    if (bytes.readUInt16LE(sector) === DOC_HEADER) return (bytes.readUInt16LE(sector + 10) & DOC_ENCRYPTED) !== 0
  }
  return false
}
