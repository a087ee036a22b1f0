/*
 * Builds small .docx archives in memory and checks the text that `readDocx` makes of them. `read`
 * wraps the body and the other parts in their root elements, zips them and hands over the bytes,
 * so unzipping, parsing, counting and joining run together without a file on disk. Each `read`
 * gets a new reader, so list numbers and note marks begin anew.
 */
import { strToU8, zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { readDocx } from './docx.ts'

type Parts = Partial<Record<'document' | 'styles' | 'numbering' | 'footnotes' | 'header1' | 'header2', string>>

/** The body, and what stands inside of the root of other parts. */
function read(body: string, others: Parts = {}): string {
  const parts = { document: `<w:body>${body}</w:body>`, ...others }
  const roots = {
    document: 'document',
    styles: 'styles',
    numbering: 'numbering',
    footnotes: 'footnotes',
    header1: 'hdr',
    header2: 'hdr',
  }
  const files = Object.entries(parts).map(([name, content]) => {
    // The prefix is declared nowhere: the parser runs without namespaces, and names lose their
    // prefix in the tree.
    const root = `w:${roots[name as keyof Parts]}`
    return [`word/${name}.xml`, strToU8(`<?xml version="1.0"?><${root}>${content}</${root}>`)]
  })
  return readDocx(zipSync(Object.fromEntries(files)))
}

const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`
const paragraph = (content: string, properties = '') => `<w:p><w:pPr>${properties}</w:pPr>${content}</w:p>`
/**
 * Cells take whole paragraphs: text is read by way of `p`, so a bare run in a cell would be lost.
 */
const row = (...cells: string[]) => `<w:tr>${cells.map((cell) => `<w:tc>${cell}</w:tc>`).join('')}</w:tr>`
/**
 * 519 characters, more than the 400 that `LONGEST_ROW` allows for a row of values.
 */
const long = 'A long text. '.repeat(40).trim()

// Each case is a title, the content of one paragraph and its text. In formulas only parts longer
// than one sign get brackets, so `a+b` has them and `c` doesn't. `checked` without a value counts
// as on. The drawn box stands first but comes last, since boxes wait until their paragraph is
// read.
test.each([
  ['a field', `${run('Dear ')}<w:fldSimple w:instr="MERGEFIELD name">${run('Ada')}</w:fldSimple>`, 'Dear Ada'],
  [
    'a formula',
    '<m:oMath><m:r><m:t>x=</m:t></m:r><m:f><m:num><m:r><m:t>a+b</m:t></m:r></m:num><m:den><m:r><m:t>c</m:t></m:r></m:den></m:f>' +
      '<m:sSup><m:e><m:r><m:t>y</m:t></m:r></m:e><m:sup><m:r><m:t>2</m:t></m:r></m:sup></m:sSup></m:oMath>',
    'x=(a+b)/cy^2',
  ],
  [
    'words with their reading above',
    `<w:r><w:ruby><w:rt>${run('とうきょう')}</w:rt><w:rubyBase>${run('東京')}</w:rubyBase></w:ruby></w:r>`,
    '東京',
  ],
  ['hyphens', '<w:r><w:t>A</w:t><w:noBreakHyphen/><w:t>7 soft</w:t><w:softHyphen/><w:t>ly</w:t></w:r>', 'A-7 softly'],
  ['a symbol', '<w:r><w:sym w:font="Wingdings" w:char="F0FC"/></w:r>', '✓'],
  [
    'a ticked box and an empty one',
    '<w:r><w:checkBox><w:default w:val="0"/><w:checked/></w:checkBox><w:checkBox/></w:r>',
    '☒☐',
  ],
  ['changes', `<w:ins>${run('new')}</w:ins><w:del><w:r><w:tab/><w:delText>old</w:delText></w:r></w:del>`, 'new'],
  ['hidden text', `${run('seen')}<w:r><w:rPr><w:vanish/></w:rPr><w:t>unseen</w:t></w:r>`, 'seen'],
  [
    'a box, drawn a second time for older programs',
    `<mc:AlternateContent><mc:Choice><w:txbxContent>${paragraph(run('Box'))}</w:txbxContent></mc:Choice>` +
      `<mc:Fallback><w:txbxContent>${paragraph(run('Box'))}</w:txbxContent></mc:Fallback></mc:AlternateContent>${run('Text')}`,
    'Text\n\nBox',
  ],
])('%s reads as its reader sees it', (_, content, text) => {
  expect(read(paragraph(content))).toBe(text)
})

test('the values of a table row share a line, also in its repeated head; a layout is read cell by cell', () => {
  const head = row(paragraph(run('Ship')), paragraph(run('Berth'))).replace(
    '<w:tc>',
    '<w:trPr><w:tblHeader/></w:trPr><w:tc>',
  )
  const ship = row(paragraph(run('Ada')) + paragraph(run('of Kiel')), paragraph(run('7')))
  // Joined by a tab this row would have 530 characters, so each paragraph gets a line of its own.
  const layout = row(paragraph(run(long)) + paragraph(run('End')), paragraph(run('Beside')))
  expect(read(`<w:tbl>${head}${ship}${layout}</w:tbl>`)).toBe(`Ship\tBerth\nAda of Kiel\t7\n${long}\nEnd\nBeside`)
})

test('paragraphs have the numbers that Word counts, by their own list or by that of their style', () => {
  const level = (place: number, format: string, label: string, more = '') =>
    `<w:lvl w:ilvl="${place}"><w:numFmt w:val="${format}"/>${more}<w:lvlText w:val="${label}"/></w:lvl>`
  // Both lists share definition 0 and thus its counts. List 2 differs in one thing: its third
  // level takes the number 9 when first used.
  const numbering =
    `<w:abstractNum w:abstractNumId="0">${level(0, 'decimal', '§ %1', '<w:pStyle w:val="Clause"/>')}` +
    `${level(1, 'decimal', '%1.%2')}${level(2, 'lowerLetter', '(%3)')}${level(3, 'bullet', '')}</w:abstractNum>` +
    '<w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num><w:num w:numId="2"><w:abstractNumId w:val="0"/>' +
    '<w:lvlOverride w:ilvl="2"><w:startOverride w:val="9"/></w:lvlOverride></w:num>'
  const styles =
    '<w:style w:styleId="Clause"><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style>' +
    '<w:style w:styleId="Own"><w:basedOn w:val="Clause"/></w:style>'
  const clause = (text: string, style = 'Clause') => paragraph(run(text), `<w:pStyle w:val="${style}"/>`)
  const item = (text: string, place: number, list = 1) =>
    paragraph(run(text), `<w:numPr><w:ilvl w:val="${place}"/><w:numId w:val="${list}"/></w:numPr>`)
  // `Own` finds level 0 through `Clause`, which raises 1 to 2 and drops the counts below, so 2.1
  // and (a) follow. `hour` is in list 2, where 9 gives the ninth letter, i. No list has the id 0,
  // so `Plain` stays bare.
  const body = [
    clause('Rent'),
    item('Amount', 1),
    item('cold', 2),
    item('warm', 2),
    item('oil', 3),
    clause('Term', 'Own'),
    item('Start', 1),
    item('day', 2),
    item('hour', 2, 2),
    item('Plain', 0, 0),
  ]
  expect(read(body.join(''), { numbering, styles }).split('\n\n')).toEqual([
    '§ 1 Rent',
    '1.1 Amount',
    '(a) cold',
    '(b) warm',
    '• oil',
    '§ 2 Term',
    '2.1 Start',
    '(a) day',
    '(i) hour',
    'Plain',
  ])
})

test('notes that name each other are read once', () => {
  const names = (...ids: number[]) => ids.map((id) => `<w:r><w:footnoteReference w:id="${id}"/></w:r>`).join('')
  const ids = Array.from({ length: 40 }, (_, index) => index)
  // Each note names the next one twice and the first again. Read at every mention, the last would
  // come 2^39 times, and the way back to 0 would never end. Setting a note's mark before reading
  // it stops both.
  const footnotes = ids.map(
    (id) => `<w:footnote w:id="${id}">${paragraph(run('a') + names(id + 1, id + 1, 0))}</w:footnote>`,
  )
  expect(read(paragraph(names(0)), { footnotes: footnotes.join('') }).match(/a/g)).toHaveLength(40)
})

test('a note follows the paragraph that names it, and what every page repeats comes once', () => {
  const body = paragraph(`${run('Coffee')}<w:r><w:footnoteReference w:id="4"/></w:r>`) + paragraph(run('Tea'))
  const footnotes = `<w:footnote w:id="4">${paragraph(run('Paid.'))}</w:footnote>`
  const header = paragraph(run('Harbour Office'))
  // Marks count first mentions, so id 4 becomes [1]. The two equal headers collapse in a set.
  expect(read(body, { footnotes, header1: header, header2: header })).toBe(
    'Harbour Office\n\nCoffee[1]\n\n[1] Paid.\n\nTea',
  )
})
