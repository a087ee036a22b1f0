import { resolveObjectURL } from 'node:buffer'
import { expect, onTestFinished, test, vi } from 'vitest'
import { drawableModelUrl, problemOf } from './drawableModel.ts'

/**
 * Builds the start of a binary glTF file: 12 bytes of file header and 8 of chunk header, then the
 * JSON from byte 20. The numbers are little-endian, as the format demands; header fields that
 * aren't set here stay 0.
 */
function glb(model: object): ArrayBuffer {
  const text = new TextEncoder().encode(JSON.stringify(model))
  const bytes = new Uint8Array(20 + text.length)
  const head = new DataView(bytes.buffer)
  head.setUint32(0, 0x46546c67, true)
  head.setUint32(12, text.length, true)
  bytes.set(text, 20)
  return bytes.buffer
}

// An undefined problem means that the model may be drawn. The half file ends after 5 bytes of its
// JSON, though its header announces more.
test.each([
  ['all in one', glb({ buffers: [{}], images: [{ uri: 'data:image/png;base64,AA==' }, { bufferView: 1 }] }), undefined],
  ['points that are there', glb({ accessors: [{ bufferView: 0, count: 5_000_000 }] }), undefined],
  ['a picture from the web', glb({ images: [{ uri: 'http://example.org/seen.png' }] }), 'parts of it lie elsewhere'],
  ['points of another computer', glb({ buffers: [{ uri: '//example.org/a.bin' }] }), 'parts of it lie elsewhere'],
  ['points beside it', new TextEncoder().encode('{"buffers":[{"uri":"a b.bin"}]}').buffer, undefined],
  ['points out of nothing', glb({ accessors: [{ count: 600_000_000 }] }), 'it is too large'],
  ['nodes without end', glb({ nodes: Array.from({ length: 20_000 }, () => ({})) }), 'it is too large'],
  ['half a file', glb({ buffers: [{}] }).slice(0, 25), "it can't be read"],
  ['another file', new ArrayBuffer(100), "it can't be read"],
])('a 3D model with %s', (_, file, problem) => expect(problemOf(file)).toBe(problem))

test.each([
  ['small', 50, 'https://media.zembrix.localhost/a.glb'],
  ['large', 250, 250],
])('the viewer gets a %s model whole', async (_, size, expected) => {
  // The zeros behind the model just bring the file to its size; the model takes 36 bytes, so it
  // fits into the smaller one too.
  const file = new Uint8Array(size)
  file.set(new Uint8Array(glb({ buffers: [{}] })))
  // As the main process does it: so much at a time, and a large file not at once.
  vi.stubGlobal('fetch', async (_address: string, { headers }: { headers: { Range: string } }) => {
    const [, from, to] = /(\d+)-(\d*)/.exec(headers.Range)!
    // The end of a range is inclusive, hence the 1. No answer holds more than 100 bytes, so 250
    // need at least three requests; one that starts behind the end gets 416.
    const piece = file.slice(Number(from), Math.min(Number(to || size) + 1, Number(from) + 100))
    return new Response(piece, { status: piece.length > 0 ? 206 : 416 })
  })
  onTestFinished(() => void vi.unstubAllGlobals())
  const address = await drawableModelUrl('zmbx-media://a.glb')
  // A blob address differs from run to run, so the size of what lies behind it is compared
  // instead.
  expect(address.startsWith('blob:') ? resolveObjectURL(address)?.size : address).toBe(expected)
})
