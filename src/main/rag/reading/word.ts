/** Text of Word documents: .docx and the older .doc, told apart by their first bytes, since names often lie. */
import mammoth from 'mammoth'
import WordExtractor from 'word-extractor'
import { DocumentError, PROTECTED } from './documentError.ts'

const ZIP = 0x504b
const COMPOUND_FILE = 0xd0cf
/** The first field of a .doc's header, and the flag in it that says that the rest is encrypted. */
const DOC_HEADER = 0xa5ec
const DOC_ENCRYPTED = 0x0100

export async function readWord(bytes: Buffer): Promise<string> {
  const kind = bytes.readUInt16BE(0)
  if (kind === ZIP) return readDocx(bytes)
  if (kind !== COMPOUND_FILE) throw new Error('Neither .docx nor .doc')
  if (isProtected(bytes)) throw new DocumentError(PROTECTED)
  const document = await new WordExtractor().extract(bytes)
  const boxes = document.getTextboxes({ includeHeadersAndFooters: false })
  return [document.getBody(), boxes, document.getFootnotes(), document.getEndnotes()].join('\n')
}

/** By way of HTML: the library's own plain text joins the words on both sides of a line break. */
async function readDocx(buffer: Buffer): Promise<string> {
  const { value: html } = await mammoth.convertToHtml(
    { buffer },
    {
      includeDefaultStyleMap: false,
      convertImage: mammoth.images.imgElement(async () => ({ src: '' })),
    },
  )
  return html
    .replace(/<\/p><\/td>|<\/td>/g, '\t')
    .replace(/<br \/>|<\/tr>/g, '\n')
    .replace(/<\/(p|li|table)>/g, '\n\n')
    .replace(/<[^>]*>/g, '')
    .replace(/&(lt|gt|quot|amp);/g, (_, name: 'lt' | 'gt' | 'quot' | 'amp') => entities[name])
}

const entities = { lt: '<', gt: '>', quot: '"', amp: '&' }

/** A protected .docx is a compound file too, with the encrypted document inside. */
function isProtected(bytes: Buffer): boolean {
  if (bytes.includes(Buffer.from('EncryptedPackage', 'utf16le'))) return true
  for (let sector = 512; sector + 12 <= bytes.length; sector += 512) {
    if (bytes.readUInt16LE(sector) === DOC_HEADER) return (bytes.readUInt16LE(sector + 10) & DOC_ENCRYPTED) !== 0
  }
  return false
}
