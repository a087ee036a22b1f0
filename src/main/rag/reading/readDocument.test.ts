/*
 * Takes whole documents through readDocument, from a file on the disk to its chunks and hash or to
 * the message of its refusal. A test writes its file into a temporary folder or takes a stored
 * one, and hands the path to read, which derives the type from the extension. No reader is
 * replaced by a fake, so decoding, cleaning, the removal of scanners' lines and cutting are tested
 * together.
 */
import { createHash } from 'node:crypto'
import { readFileSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../../tests/fakes/tree.ts'
import type { ValidFileExtension } from '../../../common/types/rag.ts'
import { writePdf } from '../testing/writePdf.ts'
import { readDocument } from './readDocument.ts'

const fixture = (name: string) => join(import.meta.dirname, '../testing', name)

function write(name: string, content: string | Uint8Array): string {
  const path = join(temporaryFolder(), name)
  writeFileSync(path, content)
  return path
}

/**
 * The title is fixed, hence “It” in the messages below. The cast lets an unknown type such as
 * "exe" reach the check at run time.
 */
const read = (filepath: string, type = filepath.split('.').at(-1)) =>
  readDocument({ filename: 'It', filepath, type: type as ValidFileExtension })

test('a text file becomes chunks that name their lines, and the hash of its bytes', async () => {
  const filepath = write('a.md', '\n# Ice\r\n\r\nIs cold.\n')
  expect(await read(filepath)).toEqual({
    text: '\n# Ice\n\nIs cold.\n',
    splitDB: [{ pageContent: '# Ice\n\nIs cold.', metadata: { source: filepath, loc: { lines: { from: 2, to: 4 } } } }],
    hash: createHash('sha256').update('\n# Ice\r\n\r\nIs cold.\n').digest('hex'),
  })
})

// A repeated line counts as a scanner's when it is on more than two pages and on more than half of
// them. A single page can't reach that and is told by the name alone.
test.each<[string, lineOn: (page: number) => string, pages: number]>([
  ['the name of a scanning program', () => 'Scanned with ScanIt', 4],
  ['the same on a letter of one page', () => 'Gescannt mit CamScanner', 1],
  ["the pages' numbers", (page) => `Fax 030 4711 P.00${page}/005`, 4],
])('%s is no text, and a document of nothing else holds none', async (_, lineOn, pages) => {
  // The printed number has to equal the page's place, since only that number is taken out before
  // pages are compared: on page 2, "P.002/005" becomes "P./005", as on the others. Behind a cover
  // the scans therefore start at 2.
  const scans = (first: number) => Array.from({ length: pages }, (_page, index) => [lineOn(first + index)])
  const withCover = await read(write('a.pdf', writePdf([['Annual report'], ...scans(2)])))
  expect(withCover.splitDB.map(({ pageContent }) => pageContent)).toEqual(['Annual report'])
  await expect(read(write('b.pdf', writePdf(scans(1))))).rejects.toThrow('Scanned pages need text recognition first')
})

test('chunks of a PDF document name their page; words that a line end divided are whole', async () => {
  const filepath = write('a.pdf', writePdf([['The com-', 'mittee met.', 'Then it left.'], [], ['(Last)']]))
  const chunk = (pageContent: string, pageNumber: number, to: number) => ({
    pageContent,
    metadata: { source: filepath, pdf: { totalPages: 3 }, loc: { pageNumber, lines: { from: 1, to } } },
  })
  // The empty second page gives no chunk but still counts, so the last chunk is on page 3. Lines
  // are counted anew on each page.
  expect((await read(filepath)).splitDB).toEqual([
    chunk('The committee met.\nThen it left.', 1, 2),
    chunk('(Last)', 3, 1),
  ])
})

/** The handbook, with other bytes in place of the first ones that are these. */
function writeDocWith(replaced: string, bytes: string): string {
  const file = readFileSync(fixture('handbook.doc'))
  // Overwrites in place, so the file keeps its length even where the new bytes are more than the
  // ones sought.
  file.write(bytes, file.indexOf(replaced, 0, 'hex'), 'hex')
  return write('a.doc', file)
}

const handbook = 'Handbook\nLamps are oiled on Mondays\nand Fridays; "why" is on page <2>.\nLamp\tOil\t\nBig\t3 l'

const chinese = '能源储存规划委员会在星期一开会。'
const gb18030 = 'c4dcd4b4b4a2b4e6b9e6bbaeceafd4b1bbe1d4dad0c7c6dad2bbbfaabbe1a1a3'

// Files are prepared by functions, so that each is written when its test runs and not while the
// table is built. The 100,000 blanks make sure that the encoding is recognised even if nothing at
// the start of the file tells it.
test.each([
  [
    '.docx',
    () => fixture('handbook.docx'),
    'Handbook\n\nLamps are oiled on Mondays\nand Fridays; “why” is on page <2>.\n\nLamp\tOil\nBig\t3 l',
  ],
  ['.doc', () => fixture('handbook.doc'), handbook],
  ['.doc with letters set wider in place of bold ones', () => writeDocWith('03350801', '0440880100'), handbook],
  ['a PDF document without its character map', () => write('a.pdf', writePdf([[chinese]], 'chinese')), chinese],
  [
    'UTF-8 with a broken byte, written for a terminal',
    () => write('a.txt', Buffer.concat([Buffer.from(`\x1b[1;31m${chinese}\x1b[0m `), Buffer.from([0xff])])),
    `${chinese} \ufffd`,
  ],
  [
    'Markdown with a picture and a soft hyphen',
    () => write('a.md', 'Ice\xadberg ![](data:image/png;base64,iVBOR+/w0=)'),
    'Iceberg ![]()',
  ],
  ['UTF-16', () => write('a.txt', Buffer.from(`\ufeff${chinese}`, 'utf16le')), chinese],
  ['an older Chinese encoding', () => write('a.txt', Buffer.from(gb18030, 'hex')), chinese],
  [
    'it after a long text without its letters',
    () => write('a.txt', Buffer.concat([Buffer.alloc(100_000, ' '), Buffer.from(gb18030, 'hex')])),
    chinese,
  ],
])('text of %s', async (_, prepare, text) => {
  expect((await read(prepare())).splitDB.map((chunk) => chunk.pageContent)).toEqual([text])
})

/**
 * Alone it passes for a .doc that breaks off; with the name of the encrypted part behind it, for a
 * protected .docx.
 */
const compoundFile = Buffer.from('d0cf11e0a1b11ae1', 'hex')

// An empty file is refused by its size before any reader is loaded, so even a .pdf isn't called
// scanned. Errors that aren't a DocumentError turn into "damaged or isn't a …". The type is
// checked ahead of that, so its message names no file.
test.each([
  ['an empty file', () => write('a.pdf', ''), '“It” holds no text.'],
  ['blanks alone', () => write('a.txt', ' \n'), '“It” holds no text.'],
  [
    'scanned pages',
    () => write('a.pdf', writePdf([[], []])),
    '“It” holds no text. Scanned pages need text recognition first.',
  ],
  [
    'half a PDF document',
    () => write('a.pdf', writePdf([['a']]).subarray(0, 300)),
    "“It” is damaged or isn't a PDF document.",
  ],
  ['another kind of file', () => write('a.docx', 'Hello'), "“It” is damaged or isn't a Word document."],
  ['one byte', () => write('a.doc', 'H'), "“It” is damaged or isn't a Word document."],
  ['half a .doc', () => write('a.doc', compoundFile), "“It” is damaged or isn't a Word document."],
  ['a .doc of Word 95', () => writeDocWith('eca5', 'dca56800'), '“It” is older than Word 97. Save it as .docx.'],
  [
    'one of Word 2',
    () => write('a.doc', Buffer.from('dba52d00', 'hex')),
    '“It” is older than Word 97. Save it as .docx.',
  ],
  ['binary data', () => write('a.txt', 'a\0b'), "“It” is damaged or isn't a text file."],
  ['a protected .pdf', () => fixture('protected.pdf'), '“It” is protected with a password. Add a copy without one.'],
  ['a protected .doc', () => fixture('protected.doc'), '“It” is protected with a password. Add a copy without one.'],
  [
    'a protected .docx',
    () => write('a.docx', Buffer.concat([compoundFile, Buffer.from('EncryptedPackage', 'utf16le')])),
    '“It” is protected with a password. Add a copy without one.',
  ],
  ['a file that has gone', () => '/nowhere/a.pdf', "“It” isn't there any more."],
  ['a folder', () => temporaryFolder(), "“It” can't be opened (EISDIR).", 'txt'],
  ['a program', () => write('a.exe', 'a'), 'Invalid document type'],
])('%s is refused in words for its owner', async (_, prepare, message, type?: string) => {
  // An Error is compared by its whole message, while a string would be content with a part.
  await expect(read(prepare(), type)).rejects.toThrow(new Error(message))
})

test('a huge file is refused before it is read', async () => {
  const path = write('a.txt', 'a')
  // Lengthens the file to 600 MB, above the limit of 500, without holding that much in memory.
  truncateSync(path, 600 * 1024 ** 2)
  await expect(read(path)).rejects.toThrow('“It” is too large to be searched.')
})
