/*
 * Writes small PDF documents by hand and compares the text that `readPdf` finds in them. Most
 * tests go through `read`, which sets one piece of page content in Helvetica at 12 points,
 * starting at (50, 700). Tests that need character maps or form fields pass them as further
 * objects, numbered from 6 because five come before them.
 */
import { expect, test } from 'vitest'
import { writePdf, writePdfObjects } from '../../testing/writePdf.ts'
import { readPdf } from './readPdf.ts'

/**
 * Counts characters, which equals bytes only while the content is ASCII; accents are therefore
 * written as octal escapes.
 */
const stream = (content: string) => `<</Length ${content.length}>>stream\n${content}\nendstream`

/** One page with this content, in Helvetica. */
async function read(content: string, { font = '', page = '', form = '', more = [] as string[] } = {}): Promise<string> {
  const pages = await readPdf(
    writePdfObjects([
      `<</Type/Catalog/Pages 2 0 R/AcroForm<</NeedAppearances true/DR<</Font<</F 4 0 R>>>>${form}>>>>`,
      '<</Type/Pages/Count 1/Kids[3 0 R]>>',
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Resources<</Font<</F 4 0 R>>>>/Contents 5 0 R${page}>>`,
      `<</Type/Font/Subtype/Type1/BaseFont/Helvetica${font}>>`,
      stream(`BT/F 12 Tf 50 700 Td ${content} ET`),
      ...more,
    ]),
  )
  return pages.join('\f').replaceAll('\r\n', '\n')
}

// Numbers in TJ move the pen left by thousandths of the font size. The u is 556 wide and the
// dieresis 333: going back 444.5 starts the accent 111.5 into the letter, which centres it, and
// -111.5 then returns to the letter's end. In the fourth case the same spot is 50 + 12 × (0.278 +
// 0.1115) ≈ 54.67.
test.each([
  ['drawn over its letter', '[(f)-1(u)444.5(\\310)-111.5(r die Stadt)]TJ', 'für die Stadt'],
  ['drawn before its letter', '[(f)111.5(\\310)444.5(u)-1(r die Stadt)]TJ', 'für die Stadt'],
  ['of the first letter', '[(u)444.5(\\310)-111.5(ber)]TJ', 'über'],
  ['drawn after its line', '[(fur die Stadt)]TJ ET BT/F 12 Tf 54.67 700 Td(\\310)Tj', 'für die Stadt'],
  ['that belongs to no letter', '(a \\301 b)Tj', 'a ` b'],
])('an accent %s', async (_, content, text) => {
  expect(await read(content)).toBe(text)
})

test('a name that a line end divides keeps its hyphen', async () => {
  expect(await readPdf(writePdf([['COVID-', '19 and Jean-', 'Paul']]))).toEqual(['COVID-19 and Jean-Paul'])
})

test('a Thai letter and the sign above it are read once, and no blank comes behind them', async () => {
  const map = stream(
    '/CIDInit/ProcSet findresource begin 12 dict begin begincmap 1 begincodespacerange<00><ff>endcodespacerange ' +
      '1 beginbfchar<43><0e07>endbfchar endcmap end end',
  )
  // `ActualText` gives both signs at once for two separate draws, so a reader that takes it for
  // each draw would repeat them.
  const together = '/Span<</ActualText<feff0e0a0e34>>>BDC(A)Tj 9 0 Td(i)Tj EMC'
  // The first C starts at 9 - 0.3 = 8.7, slightly before the sign ends, and is about 8.66 wide.
  // The second starts at 18.8, which leaves a gap of some 1.4 points: that one is a real blank.
  expect(await read(`${together} -.3 0 Td(C)Tj 10.1 0 Td(C)Tj`, { font: '/ToUnicode 6 0 R', more: [map] })).toBe('ชิง ง')
})

test('an Arabic word with a ligature keeps the order of its letters', async () => {
  const map = stream(
    '/CIDInit/ProcSet findresource begin 12 dict begin begincmap 1 begincodespacerange<00><ff>endcodespacerange ' +
      '3 beginbfchar<41><0645><42><06440627><43><0633>endbfchar endcmap end end',
  )
  // The glyphs stand from left to right as meem, lam-alef, seen. Reading from the right reverses
  // the glyphs, but the two letters inside the ligature must keep their order.
  expect(await read('(ABC)Tj', { font: '/ToUnicode 6 0 R', more: [map] })).toBe('سلام')
})

test('what was filled into a form stands beside its label, even where the document leaves it undrawn', async () => {
  const field = (value: string, box: string) =>
    `<</Type/Annot/Subtype/Widget/FT/Tx/T(${value})/V(${value})/DA(/F 12 Tf 0 g)/F 4/Rect[${box}]>>`
  // Each Td counts from the one before: Port is at (250, 700), Remarks at (50, 640), Signed at
  // (50, 440). Two fields lie to the right of their labels; that with None lies below Remarks.
  const content = '(Name)Tj 200 0 Td(Port)Tj -200 -60 Td(Remarks)Tj 0 -200 Td(Signed)Tj'
  const more = [field('Ada', '90 695 200 712'), field('Kiel', '285 695 400 712'), field('None', '50 615 400 632')]
  const fields = '[6 0 R 7 0 R 8 0 R]'
  expect(await read(content, { page: `/Annots${fields}`, form: `/Fields${fields}`, more })).toBe(
    'Name Ada Port Kiel\nRemarks None\nSigned',
  )
})

// In the second case 'Lovelace' falls below the field's box, so only 'Ada' shows; as the value
// begins with it, the full value is taken. In the third the drawn text is no beginning of the
// value, and it wins.
test.each([
  ['is drawn by its reader alone', 'Ada Lovelace', ''],
  ['has more text than room', 'Ada Lovelace', 'BT/F 12 Tf 2 4 Td(Ada)Tj 0 -20 Td(Lovelace)Tj ET'],
  ['draws it in another way', '1815-12-10', 'BT/F 12 Tf 2 4 Td(10 December)Tj ET'],
])('a field that %s', async (_, value, drawn) => {
  const field = `<</Type/Annot/Subtype/Widget/FT/Tx/T(A)/V(${value})/F 4/Rect[90 695 200 712]/AP<</N 7 0 R>>>>`
  const look = `<</Type/XObject/Subtype/Form/BBox[0 0 110 17]/Resources<</Font<</F 4 0 R>>>>/Length ${drawn.length}>>`
  const more = [field, `${look}stream\n${drawn}\nendstream`]
  expect(await read('(Name)Tj', { page: '/Annots[6 0 R]', form: '/Fields[6 0 R]', more })).toBe(
    `Name ${drawn.includes('December') ? '10 December' : value}`,
  )
})

// A zero character must not be taken for the end of the text.
test('a page with signs that stand for no letter is read to its end', async () => {
  expect(await read('(\\000 and \\000 end)Tj')).toBe('\0 and \0 end')
})

// The landscape matrix turns the text a quarter to the left, which `/Rotate 90` makes upright and
// 270 turns upside down.
test.each([
  ['a page', 0, '1 0 0 1 50 700'],
  ['a page turned to the right', 90, '1 0 0 1 50 700'],
  ['a page turned upside down', 180, '1 0 0 1 50 700'],
  ['a page turned to the left', 270, '1 0 0 1 50 700'],
  ['a landscape page', 90, '0 1 -1 0 300 100'],
  ['a landscape page turned upside down', 270, '0 1 -1 0 300 100'],
])('%s is read from its first line to its last', async (_, turned, place) => {
  const content = `${place} Tm (Name)Tj 200 0 Td (Port)Tj -200 -20 Td (Ada)Tj 200 0 Td (Kiel)Tj -200 -20 Td (Signed)Tj`
  expect(await read(content, { page: `/Rotate ${turned}` })).toBe('Name Port\nAda Kiel\nSigned')
})

test('a page scanned upside down is read as it was turned, where its letters are turned by their size', async () => {
  // The negative size turns the letters over, so the words run from x = 545 to the left and the
  // second line lies higher, at 720. Turned by 180, both read normally.
  const content = '/F -12 Tf 495 0 Td (Name)Tj -200 0 Td (Port)Tj 200 20 Td (Ada)Tj -200 0 Td (Kiel)Tj'
  expect(await read(content, { page: '/Rotate 180' })).toBe('Name Port\nAda Kiel')
})
