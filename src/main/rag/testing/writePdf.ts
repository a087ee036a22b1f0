/**
 * A PDF document whose pages hold these lines: in Latin letters, or in Chinese ones, which are written with a character
 * map that a reader must bring along.
 */
export function writePdf(pages: string[][], script: 'latin' | 'chinese' = 'latin'): Buffer {
  const firstPage = 5
  const font =
    script === 'latin'
      ? '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>'
      : '<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UCS2-H/DescendantFonts[4 0 R]>>'
  const chineseGlyphs =
    '<</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light' +
    '/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 2>>>>'
  const show = (line: string) =>
    script === 'latin'
      ? `(${line.replace(/[\\()]/g, '\\$&')})`
      : `<${Buffer.from(line, 'utf16le').swap16().toString('hex')}>`

  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    `<</Type/Pages/Count ${pages.length}/Kids[${pages.map((_, index) => `${firstPage + 2 * index} 0 R`).join(' ')}]>>`,
    font,
    chineseGlyphs,
    ...pages.flatMap((lines, index) => {
      const content = `BT/F 12 Tf 50 790 Td ${lines.map((line) => `${show(line)}Tj 0 -14 Td`).join(' ')} ET`
      return [
        '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Resources<</Font<</F 3 0 R>>>>' +
          `/Contents ${firstPage + 2 * index + 1} 0 R>>`,
        `<</Length ${content.length}>>stream\n${content}\nendstream`,
      ]
    }),
  ]
  return writePdfObjects(objects)
}

/** A PDF document of these objects, numbered from 1; the first one is its catalogue. */
export function writePdfObjects(objects: string[]): Buffer {
  const places: number[] = []
  let text = '%PDF-1.7\n'
  for (const [index, object] of objects.entries()) {
    places.push(text.length)
    text += `${index + 1} 0 obj${object}\nendobj\n`
  }
  const table = places.map((place) => `${String(place).padStart(10, '0')} 00000 n \n`).join('')
  const end = `trailer<</Size ${objects.length + 1}/Root 1 0 R>>\nstartxref\n${text.length}\n%%EOF`
  return Buffer.from(`${text}xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${table}${end}`, 'latin1')
}
