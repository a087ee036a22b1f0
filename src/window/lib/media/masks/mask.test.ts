/*
 * Paints on tiny masks and compares them as rows of text, so that the rounding at the rims can be
 * seen pixel by pixel. The last test follows a changed area from the mask to a tint of half its
 * size.
 */
import { expect, test } from 'vitest'
import { drawTint, emptyMask, stampDisc, stampLine, tintArea, type Mask } from './mask.ts'

function rows({ width, pixels }: Mask): string[] {
  return (
    Array.from(pixels, (pixel) => (pixel ? '#' : '.'))
      .join('')
      .match(RegExp(`.{${width}}`, 'g')) ?? []
  ).slice()
}

test('the brush takes every pixel that it touches, the eraser only what lies wholly below it', () => {
  const mask = emptyMask(7, 7)
  stampDisc(mask, { x: 3.5, y: 3.5, radius: 2 }, 'brush')
  expect(rows(mask)).toEqual(['.......', '..###..', '.#####.', '.#####.', '.#####.', '..###..', '.......'])
  // In row 3 the farthest edge is 0.5 away, so half the width is about 1.52 and columns 2 to 4 go;
  // in row 2 it is 1.5 away, and just column 3 goes.
  stampDisc(mask, { x: 3.5, y: 3.5, radius: 1.6 }, 'eraser')
  expect(rows(mask)).toEqual(['.......', '..###..', '.##.##.', '.#...#.', '.##.##.', '..###..', '.......'])
})

test('a quick stroke has no gaps', () => {
  const mask = emptyMask(9, 5)
  stampLine(mask, { x: 1.5, y: 2.5 }, { x: 7.5, y: 2.5, radius: 1 }, 'brush')
  // Six steps of one pixel: the first disc lies at 2.5, not at the start, so column 0 stays free.
  expect(rows(mask)).toEqual(['.........', '.########', '.########', '.########', '.........'])
})

test('a stroke that leaves the picture paints what lies inside, and nothing on the other side', () => {
  const mask = emptyMask(4, 3)
  for (const x of [-9, -1, 4.2, 9]) stampDisc(mask, { x, y: 1.5, radius: 1.2 }, 'brush')
  expect(rows(mask)).toEqual(['#..#', '#..#', '#..#'])
  // An area wholly outside is clamped to an empty one in the corner, which is harmless to draw.
  expect(stampDisc(mask, { x: 40, y: 40, radius: 5 }, 'eraser')).toEqual({ left: 4, top: 3, right: 4, bottom: 3 })
})

test('on a smaller screen each pixel shows the one that lies below its middle', () => {
  const mask = emptyMask(8, 4)
  const area = stampDisc(mask, { x: 5.5, y: 2.5, radius: 0.4 }, 'brush')
  const tint = { width: 4, height: 2, colour: 7 }
  expect(tintArea(mask, tint, area)).toEqual({ left: 2, top: 1, right: 3, bottom: 2 })
  // Tint pixel 2, 1 looks at mask column 5, row 3, while the disc painted row 2.
  expect([...drawTint(mask, tint, { left: 0, top: 0, right: 4, bottom: 2 })]).toEqual([0, 0, 0, 0, 0, 0, 0, 0])
  mask.pixels[3 * 8 + 5] = 1
  expect([...drawTint(mask, tint, { left: 2, top: 1, right: 3, bottom: 2 })]).toEqual([7])
})
