/**
 * What a llama-server writes, put together line by line: a marker that was split between two reads is still found.
 * The last lines are kept, since a server that fails to load a model often ends with a bare exit code.
 */
import type { ChildProcess } from 'node:child_process'
import type { Log } from '../../../observability/log.ts'

const tailLines = 12

/** An optional timestamp, then the letter of the level. */
const SERVER_LOG_LEVEL_PATTERN = /^(?:[\d.:]+\s+)?([IWED])\s/

export class ServerOutput {
  readonly #log: (level: 'info' | 'warn' | 'error', line: string) => void
  onLine: (line: string) => void
  readonly #streams: { pending: string }[] = []
  #tail: string[] = []

  constructor(log: Log, source: string, label: string, onLine = (_line: string) => {}) {
    this.#log = (level, line) => log[level](`${label} ${line}`, source)
    this.onLine = onLine
  }

  follow(child: ChildProcess): void {
    for (const stream of [child.stdout, child.stderr]) {
      const half = { pending: '' }
      this.#streams.push(half)
      stream?.setEncoding('utf8').on('data', (text: string) => {
        const lines = (half.pending + text).split(/\r?\n/)
        half.pending = lines.pop()!
        lines.forEach((line) => this.#consume(line))
      })
    }
  }

  /** Reads the last line, which has no line break when the server ends in the middle of it. */
  flush(): void {
    for (const half of this.#streams) {
      const line = half.pending
      half.pending = ''
      this.#consume(line)
    }
  }

  get tail(): string {
    return this.#tail.join('\n')
  }

  #consume(line: string): void {
    if (!line.trim()) return
    this.onLine(line)
    this.#tail = [...this.#tail, line].slice(-tailLines)
    const level = SERVER_LOG_LEVEL_PATTERN.exec(line)?.[1]
    // At its highest verbosity the server writes a debug line for every tensor.
    if (level === 'D') return
    this.#log(level === 'E' ? 'error' : level === 'W' ? 'warn' : 'info', line)
  }
}
