const HEAD_OF_CHUNK = 8

/** One file of several that one server has made. */
export function joinWav(files: Uint8Array[]): Uint8Array<ArrayBuffer> {
  const samples = files.map(samplesOf)
  const header = files[0]!.subarray(0, samples[0]!.byteOffset - files[0]!.byteOffset)
  const joined = new Uint8Array(samples.reduce((size, { length }) => size + length, header.length))
  let at = 0
  for (const part of [header, ...samples]) {
    joined.set(part, at)
    at += part.length
  }
  const view = new DataView(joined.buffer)
  view.setUint32(4, joined.length - HEAD_OF_CHUNK, true)
  view.setUint32(header.length - 4, joined.length - header.length, true)
  return joined
}

/** Servers that send while they speak don't know the size yet, and write a huge one or none. */
function samplesOf(file: Uint8Array): Uint8Array {
  const view = new DataView(file.buffer, file.byteOffset, file.byteLength)
  const sizeAt = (at: number) => view.getUint32(at + 4, true)
  let at = 12
  // Each chunk begins at an even place.
  while (at + HEAD_OF_CHUNK < file.length && String.fromCharCode(...file.subarray(at, at + 4)) !== 'data')
    at += HEAD_OF_CHUNK + sizeAt(at) + (sizeAt(at) % 2)
  if (at + HEAD_OF_CHUNK > file.length) throw new Error('This is no WAV file')
  return file.subarray(at + HEAD_OF_CHUNK, Math.min(file.length, at + HEAD_OF_CHUNK + (sizeAt(at) || Infinity)))
}
