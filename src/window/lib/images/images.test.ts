/*
 * Checks which pictures pass untouched and which are drawn anew, and how addresses in the media
 * folder are read and made. The files hold real bytes made by `sharp`, so their format can be told
 * from the content, while decoding and drawing are mocked. The mocks take their size from
 * `picture`, which a test must set before it calls the code, and note each encoding in `encoded`.
 */
import sharp from 'sharp'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { freshWindow } from '../../testing/freshWindow.ts'
import { asModelPicture, asReferencePicture } from './drawing.ts'
import { imageUrlToDataUri, saveImageToMediaInput } from './images.ts'

/** Pictures and canvases as far as sizes and formats go; this test environment can't draw. */
let picture = { width: 0, height: 0 }
/**
 * One entry for each encoding: width, height, type and quality. It stays empty when the original
 * is handed on.
 */
const encoded: string[] = []

beforeEach(() => {
  encoded.length = 0
  vi.stubGlobal(
    'Image',
    class {
      width = picture.width
      height = picture.height
      /**
       * `measureImage` waits for `onload`, and nothing is loaded here, so the setter itself calls
       * back; otherwise the promise would never settle.
       */
      set onload(done: () => void) {
        queueMicrotask(done)
      }
    },
  )
  vi.stubGlobal('createImageBitmap', async () => {
    // A width of 0 plays a picture that the browser can't decode.
    if (!picture.width) throw new Error('not a picture')
    return { ...picture, close() {} }
  })
  vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue({ drawImage() {}, fillRect() {} } as never)
  // A `function`, not an arrow, since `this` has to be the canvas whose size is noted.
  vi.spyOn(HTMLCanvasElement.prototype, 'toBlob').mockImplementation(function (
    this: HTMLCanvasElement,
    done,
    type,
    quality,
  ) {
    // PNG has no quality; `join` writes undefined as nothing, and `trim` removes the space left
    // over.
    encoded.push([this.width, this.height, type, quality].join(' ').trim())
    done(new Blob(['smaller'], { type }))
  })
})
// Two calls, as globals and spied methods are undone separately.
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/**
 * `claimed` is the type that the file states, which may differ from the format of its bytes.
 */
async function file(format: 'png' | 'jpeg' | 'webp' | 'gif', claimed: string = format, channels: 3 | 4 = 3) {
  const made = sharp({ create: { width: 2, height: 2, channels, background: { r: 0, g: 128, b: 128, alpha: 0.5 } } })
  const bytes = await made.toFormat(format).toBuffer()
  return new File([new Uint8Array(bytes)], 'cat', { type: `image/${claimed}`, lastModified: 7 })
}

// A million pixels still pass. 2000 × 1000 is twice that, so both sides shrink by √0.5 to 1414 ×
// 707; 1001 × 1000 is just over and becomes 1000 × 1000.
test.each([
  ['a JPEG', [1000, 1000], file('jpeg'), undefined],
  ['a photo', [2000, 1000], file('jpeg'), '1414 707 image/jpeg 0.92'],
  ['a PNG', [1000, 1000], file('png'), undefined],
  ['a PNG with transparent parts', [20, 10], file('png', 'png', 4), '20 10 image/png'],
  ['a large PNG', [1001, 1000], file('png'), '1000 1000 image/png'],
  ['a WebP that is called JPEG', [20, 10], file('webp', 'jpeg'), '20 10 image/png'],
  ['a large GIF', [4000, 3000], file('gif'), '1155 866 image/png'],
] as const)('of %s, a model gets what its server reads', async (_, [width, height], made, expected) => {
  picture = { width, height }
  const original = await made
  const result = await asModelPicture(original)
  expect([encoded[0], result === original, result.name, result.lastModified]).toEqual([
    expected,
    expected === undefined,
    'cat',
    7,
  ])
})

// The WebP only gets its true type, without being encoded again; a GIF is not among the reference
// types and has to be drawn.
test.each([
  ['a WebP that is called JPEG', file('webp', 'jpeg'), 'image/webp', undefined],
  ['a GIF', file('gif'), 'image/png', '20 10 image/png'],
])('of %s, a workflow gets what its loader reads', async (_, made, type, drawn) => {
  picture = { width: 20, height: 10 }
  expect([(await asReferencePicture(await made)).type, encoded[0]]).toEqual([type, drawn])
})

test('what the browser can’t show goes to neither', async () => {
  picture = { width: 0, height: 0 }
  await expect(asModelPicture(await file('png'))).rejects.toThrow('damaged')
  // 900 million pixels, above the 178 million that a reference picture may have.
  picture = { width: 30_000, height: 30_000 }
  await expect(asReferencePicture(await file('png'))).rejects.toThrow('too large')
})

test('pictures of the media folder are read by the main process, and new ones get an address there', async () => {
  freshWindow({
    readZmbxMediaAsBase64: (url) =>
      url.includes('gone') ? { success: false, error: 'file not found (gone.png)' } : { success: true, data: 'AA==' },
    saveImageToMediaInput: () => 'input/1.png',
  })
  // The query is cut off and the case ignored before the ending is read, so the first is a JPEG
  // despite its ".png". A GIF falls to the default, PNG.
  const read = ['a.JPG?x=.png', 'a.webp', 'a.gif'].map((name) => imageUrlToDataUri(`zmbx-media://media/${name}`))
  expect(await Promise.all(read)).toEqual(['jpeg', 'webp', 'png'].map((type) => `data:image/${type};base64,AA==`))
  await expect(imageUrlToDataUri('zmbx-media://media/gone.png')).rejects.toThrow(
    'readZmbxMediaAsBase64 failed: file not found (gone.png)',
  )
  expect(await saveImageToMediaInput('data:image/png;base64,AA==')).toBe('zmbx-media://media/input/1.png')
})
