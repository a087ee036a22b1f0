import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { freshWindow } from '../../testing/freshWindow.ts'
import { asModelPicture, downscaleDataUriTo1MP, downscaleImageTo1MP } from './drawing.ts'
import { imageUrlToDataUri, saveImageToMediaInput } from './images.ts'

/** Pictures and canvases as far as sizes and formats go; this test environment can't draw. */
let picture = { width: 0, height: 0 }
const encoded: string[] = []

beforeEach(() => {
  encoded.length = 0
  vi.stubGlobal(
    'Image',
    class {
      width = picture.width
      height = picture.height
      async decode() {
        if (!this.width) throw new Error('not a picture')
      }
    },
  )
  vi.stubGlobal('createImageBitmap', async () => {
    if (!picture.width) throw new Error('not a picture')
    return { ...picture, close() {} }
  })
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue({ drawImage() {}, fillRect() {} } as never)
  vi.spyOn(HTMLCanvasElement.prototype, 'toBlob').mockImplementation(function (
    this: HTMLCanvasElement,
    done,
    type,
    quality,
  ) {
    encoded.push([this.width, this.height, type, quality].join(' ').trim())
    done(new Blob(['smaller'], { type }))
  })
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test.each([
  [1000, 1000, 'image/png', undefined],
  [1001, 1000, 'image/png', '1000 1000 image/png'],
  [2000, 1000, 'image/jpeg', '1414 707 image/jpeg 0.92'],
  [4000, 3000, 'image/gif', '1155 866 image/png'],
])('a picture of %i × %i as %s is stored as %s', async (width, height, type, expected) => {
  picture = { width, height }
  const file = new File(['large'], 'cat', { type, lastModified: 7 })
  const result = await downscaleImageTo1MP(file)
  expect([encoded[0], result === file, result.name, result.lastModified]).toEqual([
    expected,
    expected === undefined,
    'cat',
    7,
  ])
})

const png = (colours: number) => Uint8Array.of(...Array<number>(25).fill(1), colours)

test.each([
  ['a JPEG', 'image/jpeg', '.', undefined],
  ['a JPEG that says how to turn it', 'image/jpeg', '..Exif\0\0', 'image/jpeg'],
  ['a PNG', 'image/png', png(2), undefined],
  ['a PNG with transparent parts', 'image/png', png(6), 'image/png'],
  ['a WebP', 'image/webp', '.', 'image/png'],
  ['a drawing', 'image/svg+xml', '.', 'image/png'],
])('of %s, a model gets what its server reads', async (_, type, content, expected) => {
  picture = { width: 20, height: 10 }
  const file = new File([content], 'cat', { type })
  const result = await asModelPicture(file)
  expect([result.type, result === file]).toEqual([expected ?? type, expected === undefined])
})

test('nothing that isn’t a picture goes to a model', async () => {
  picture = { width: 0, height: 0 }
  await expect(asModelPicture(new File(['.'], 'cat', { type: 'image/png' }))).rejects.toThrow('not a picture')
})

test('what can not be read stays as it is', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  picture = { width: 0, height: 0 }
  expect(await downscaleDataUriTo1MP('data:image/png;base64,AA==')).toBe('data:image/png;base64,AA==')
})

test('pictures of the media folder are read by the main process, and new ones get an address there', async () => {
  freshWindow({
    readZmbxMediaAsBase64: (url) =>
      url.includes('gone') ? { success: false, error: 'file not found (gone.png)' } : { success: true, data: 'AA==' },
    saveImageToMediaInput: () => 'input/1.png',
  })
  const read = ['a.JPG?x=.png', 'a.webp', 'a.gif'].map((name) => imageUrlToDataUri(`zmbx-media://media/${name}`))
  expect(await Promise.all(read)).toEqual(['jpeg', 'webp', 'png'].map((type) => `data:image/${type};base64,AA==`))
  await expect(imageUrlToDataUri('zmbx-media://media/gone.png')).rejects.toThrow(
    'readZmbxMediaAsBase64 failed: file not found (gone.png)',
  )
  expect(await saveImageToMediaInput('data:image/png;base64,AA==')).toBe('zmbx-media://media/input/1.png')
})
