/** The package describes only its front door. */
declare module 'word-extractor/lib/word-ole-extractor.js' {
  import type { Document } from 'word-extractor'
  import type BufferReader from 'word-extractor/lib/buffer-reader.js'

  // `extractDoc.ts` extends this class and marks two of its methods with `override`, which
  // compiles only while both are declared here.
  export default class WordOleExtractor {
    extract(reader: BufferReader): Promise<Document>
    extractWordDocument(container: object, document: Buffer): Promise<Document>
    writeCharacterProperties(document: Buffer, table: Buffer): void
  }
}

declare module 'word-extractor/lib/buffer-reader.js' {
  export default class BufferReader {
    /**
     * Takes bytes already in memory, not a path.
     */
    constructor(bytes: Buffer)
  }
}
