/**
 * Keeps on disk what was embedded once, so that no text is embedded again: for each model a file with the hashes of the
 * texts and one with their vectors, in the same order. A document's vectors lie behind each other and are read at once,
 * where thousands of small files would take seconds.
 */
import { hash } from 'node:crypto'
import { constants } from 'node:fs'
import { mkdir, open, type FileHandle } from 'node:fs/promises'
import { join } from 'node:path'

const HASH_BYTES = 32

export class EmbeddingCache {
  readonly #hashFile: string
  readonly #vectorFile: string
  readonly #vectorBytes: number
  /** Where the vector of a text lies, by the text's hash. */
  readonly #places = new Map<string, number>()
  #size = 0
  #lastWrite: Promise<void> = Promise.resolve()

  private constructor(path: string, dimensions: number) {
    this.#hashFile = `${path}.${dimensions}.hashes`
    this.#vectorFile = `${path}.${dimensions}.vectors`
    this.#vectorBytes = dimensions * Float32Array.BYTES_PER_ELEMENT
  }

  static async open(folder: string, model: string, dimensions: number): Promise<EmbeddingCache> {
    await mkdir(folder, { recursive: true })
    const cache = new EmbeddingCache(join(folder, encodeURIComponent(model)), dimensions)
    const hashes = await withFile(cache.#hashFile, (file) => file.readFile())
    const { size } = await withFile(cache.#vectorFile, (file) => file.stat())
    // A crash may have cut either file.
    cache.#size = Math.floor(Math.min(hashes.length / HASH_BYTES, size / cache.#vectorBytes))
    for (let place = 0; place < cache.#size; place += 1) {
      cache.#places.set(hashes.toString('hex', place * HASH_BYTES, (place + 1) * HASH_BYTES), place)
    }
    return cache
  }

  /** Fills in the rows of the texts it knows and answers the numbers of the others. */
  async read(texts: readonly string[], rows: Float32Array): Promise<number[]> {
    const missing: number[] = []
    const runs: { row: number; place: number; length: number }[] = []
    for (const [row, text] of texts.entries()) {
      const place = this.#places.get(hash('sha256', text))
      const run = runs.at(-1)
      if (place === undefined) missing.push(row)
      else if (run && row === run.row + run.length && place === run.place + run.length) run.length += 1
      else runs.push({ row, place, length: 1 })
    }
    const size = this.#vectorBytes
    await withFile(this.#vectorFile, async (file) => {
      for (const { row, place, length } of runs) {
        const { bytesRead } = await file.read(toBytes(rows), row * size, length * size, place * size)
        if (bytesRead < length * size) throw new Error('The stored embeddings are cut off')
      }
    })
    return missing
  }

  /** Settles when they are safely stored. `rows` holds one vector for each text. */
  add(texts: readonly string[], rows: Float32Array): Promise<void> {
    const write = this.#lastWrite.then(async () => {
      const hashes = texts.map((text) => hash('sha256', text))
      const size = this.#size
      await withFile(this.#vectorFile, async (file) => {
        const { bytesWritten } = await file.write(toBytes(rows), 0, rows.byteLength, size * this.#vectorBytes)
        if (bytesWritten < rows.byteLength) throw new Error('The disk is full')
        // A hash on the disk vouches for its vector.
        await file.datasync()
      })
      await withFile(this.#hashFile, (file) =>
        file.write(Buffer.from(hashes.join(''), 'hex'), 0, hashes.length * HASH_BYTES, size * HASH_BYTES),
      )
      for (const [index, key] of hashes.entries()) this.#places.set(key, size + index)
      this.#size += hashes.length
    })
    this.#lastWrite = write.catch(() => {})
    return write
  }
}

function toBytes(rows: Float32Array): Uint8Array {
  return new Uint8Array(rows.buffer, rows.byteOffset, rows.byteLength)
}

async function withFile<Result>(path: string, use: (file: FileHandle) => Promise<Result>): Promise<Result> {
  const file = await open(path, constants.O_RDWR | constants.O_CREAT)
  try {
    return await use(file)
  } finally {
    await file.close()
  }
}
