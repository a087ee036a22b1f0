/**
 * One reading of a document for all who wait for its vectors, which takes minutes for a long one. It ends with the last of
 * them; what it has made until then is kept on the disk.
 */
import { abortable } from '../../../common/lib/abortable.ts'
import type { DocumentReading } from '../retrievalWorker.ts'

export interface Reader {
  signal?: AbortSignal
  /** Nobody waits for this one, so it lets questions go first. */
  isEarly?: boolean
  /** Hears after each request how far the document is. */
  onRead?(reading: DocumentReading): void
}

/** What the work on a document knows of those who wait. */
export interface Progress {
  signal: AbortSignal
  isEarly(): boolean
  tell(reading: DocumentReading): void
}

export class SharedReading {
  readonly #readers = new Set<Reader>()
  readonly #end = new AbortController()
  readonly #rows: Promise<Float32Array>
  #isOver = false

  constructor(read: (progress: Progress) => Promise<Float32Array>) {
    this.#rows = read({
      signal: this.#end.signal,
      isEarly: () => this.#readers.values().every(({ isEarly }) => isEarly),
      tell: (reading) => this.#readers.forEach(({ onRead }) => onRead?.(reading)),
    })
    this.#rows.then(
      () => (this.#isOver = true),
      () => this.#end.abort(),
    )
  }

  get isOver(): boolean {
    return this.#isOver
  }

  get hasFailed(): boolean {
    return this.#end.signal.aborted
  }

  async join(reader: Reader): Promise<Float32Array> {
    this.#readers.add(reader)
    try {
      return await abortable(this.#rows, reader.signal)
    } finally {
      this.#readers.delete(reader)
      if (this.#readers.size === 0 && !this.#isOver) this.#end.abort()
    }
  }
}
