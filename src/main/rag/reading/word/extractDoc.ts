/** The library for .doc documents, without a mistake of it that leaves text out. */
import type { Document } from 'word-extractor'
import BufferReader from 'word-extractor/lib/buffer-reader.js'
import WordOleExtractor from 'word-extractor/lib/word-ole-extractor.js'
import { documentProblems } from '../../../../common/types/rag.ts'
import { DocumentError } from '../documentError.ts'

/** With which the documents of Word 6 and 95 begin. */
const OLD_HEADER = 0xa5dc

/** Pages with the properties of letters: where their list is named in the header, and their length. */
const PAGES = 0xfa
const PAGE = 512
/**
 * The room between letters and the colour of those written from right to left. The library looks at the last five bits of
 * a property, and takes letters with these two for deleted ones.
 */
const MISTAKEN = ['4088', '604a'].map((bytes) => Buffer.from(bytes, 'hex'))

export function extractDoc(bytes: Buffer): Promise<Document> {
  return new Extractor().extract(new BufferReader(bytes))
}

class Extractor extends WordOleExtractor {
  override async extractWordDocument(container: object, document: Buffer): Promise<Document> {
    if (document.readUInt16LE(0) === OLD_HEADER) throw new DocumentError(documentProblems.tooOld)
    return super.extractWordDocument(container, document)
  }

  override writeCharacterProperties(document: Buffer, table: Buffer): void {
    const copy = Buffer.from(document)
    const list = table.subarray(document.readUInt32LE(PAGES)).subarray(0, document.readUInt32LE(PAGES + 4))
    const pages = (list.length - 4) / 8
    for (let index = 0; index < pages; index += 1) {
      const start = PAGE * list.readUInt32LE(4 * (pages + 1 + index))
      const page = copy.subarray(start, start + PAGE)
      for (const property of MISTAKEN) {
        // What comes before says where the text is.
        const first = 5 * page.at(-1)! + 4
        for (let at = page.indexOf(property, first); at >= 0; at = page.indexOf(property, at)) page[at]! += 1
      }
    }
    super.writeCharacterProperties(copy, table)
  }
}
