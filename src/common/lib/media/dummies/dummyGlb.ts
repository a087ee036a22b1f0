/** A pyramid as a binary glTF file: what the 3D workflow for developers gives back. */

const POSITIONS = [
  [-0.5, 0, -0.5],
  [0.5, 0, -0.5],
  [0.5, 0, 0.5],
  [-0.5, 0, 0.5],
  [0, 1, 0],
]
/**
 * Each row holds three positions in the list of corners: two triangles for the base, then four
 * sides. They run counter-clockwise seen from outside, which glTF takes as the front; swapping two
 * would turn a face inward.
 */
const TRIANGLES = [
  [0, 1, 2],
  [0, 2, 3],
  [0, 4, 1],
  [1, 4, 2],
  [2, 4, 3],
  [3, 4, 0],
]

const POSITION_BYTES = POSITIONS.length * 3 * 4
const INDEX_BYTES = TRIANGLES.length * 3 * 2
/**
 * 60 + 36 = 96, already a multiple of 4, so this chunk needs no padding. Another number of
 * triangles could change that.
 */
const BINARY_BYTES = POSITION_BYTES + INDEX_BYTES

const DOCUMENT = {
  asset: { version: '2.0', generator: 'Zembrix dummy workflow' },
  scene: 0,
  scenes: [{ nodes: [0] }],
  nodes: [{ mesh: 0, name: 'DummyPyramid' }],
  meshes: [{ primitives: [{ attributes: { POSITION: 0 }, indices: 1 }] }],
  buffers: [{ byteLength: BINARY_BYTES }],
  bufferViews: [
    { buffer: 0, byteOffset: 0, byteLength: POSITION_BYTES, target: 34_962 },
    { buffer: 0, byteOffset: POSITION_BYTES, byteLength: INDEX_BYTES, target: 34_963 },
  ],
  accessors: [
    {
      bufferView: 0,
      componentType: 5126,
      count: POSITIONS.length,
      type: 'VEC3',
      min: [-0.5, 0, -0.5],
      max: [0.5, 1, 0.5],
    },
    { bufferView: 1, componentType: 5123, count: TRIANGLES.length * 3, type: 'SCALAR' },
  ],
}

export function buildDummyGlb(): Blob {
  const json = JSON.stringify(DOCUMENT)
  // Chunks must end on a multiple of 4 bytes, and JSON is padded with spaces. Counting characters
  // as bytes holds only while the document is plain ASCII.
  const text = json.padEnd(Math.ceil(json.length / 4) * 4)
  const view = new DataView(new ArrayBuffer(12 + 8 + text.length + 8 + BINARY_BYTES))
  let at = 0
  // Writes little-endian, as the format demands, and moves on.
  const word = (value: number) => {
    view.setUint32(at, value, true)
    at += 4
  }
  word(0x46546c67)
  word(2)
  word(view.byteLength)

  word(text.length)
  word(0x4e4f534a)
  new TextEncoder().encodeInto(text, new Uint8Array(view.buffer, at))
  at += text.length

  word(BINARY_BYTES)
  word(0x004e4942)
  for (const coordinate of POSITIONS.flat()) {
    view.setFloat32(at, coordinate, true)
    at += 4
  }
  for (const index of TRIANGLES.flat()) {
    view.setUint16(at, index, true)
    at += 2
  }
  return new Blob([view.buffer], { type: 'model/gltf-binary' })
}
