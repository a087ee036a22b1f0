/** Keeps what a Python server writes while it starts, for the details of a failed start. */
import type { ChildProcess } from 'node:child_process'
import type { ErrorDetails } from '../../../common/types/services.ts'
import { hasEnded } from '../../kernel/processes/processTree.ts'
import type { Log } from '../../observability/log.ts'
import { applicationControlAdvice, createApplicationControlWatch } from './applicationControl.ts'

export class StartupOutput {
  readonly #name: string
  readonly #log: Log
  readonly #startedAt = Date.now()
  readonly #watch = createApplicationControlWatch()
  readonly #text = { stdout: '', stderr: '' }
  #capturing = true
  #child: ChildProcess | undefined
  /** The server was still there when its start was given up: the reason isn't in what it wrote. */
  #wasRefused = false

  constructor(name: string, log: Log) {
    this.#name = name
    this.#log = log
  }

  /** From the end of the start on, output is only logged. */
  stopCapturing(): void {
    this.#capturing = false
  }

  /** Every line goes to the log; a line's own level decides how. */
  follow(child: ChildProcess): void {
    this.#child = child
    child.stdout?.setEncoding('utf8').on('data', (text: string) => {
      this.#capture('stdout', text)
      const level = text.startsWith('INFO') ? 'info' : text.startsWith('WARN') ? 'warn' : levelOf(text)
      this.#log[level](text, this.#name)
    })
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      this.#capture('stderr', text)
      this.#log[levelOf(text)](text, this.#name)
    })
    child.on('error', (error) => {
      const text = `backend process ${this.#name} exited abruptly due to : ${error}`
      this.noteError(error)
      this.#capture('stderr', text)
      this.#log.error(text, this.#name)
    })
  }

  /** To be called before the server is ended. */
  noteError(error: unknown): void {
    this.#wasRefused = this.#child !== undefined && !hasEnded(this.#child)
    this.#watch.noteError(error)
  }

  #capture(stream: 'stdout' | 'stderr', text: string): void {
    if (!this.#capturing) return
    this.#text[stream] += text
    this.#watch.noteText(text)
  }

  failureDetails(message: string): ErrorDetails {
    const { stdout } = this.#text
    const stderr = this.#text.stderr.trim()
    return {
      command: `${this.#name} startup`,
      ...(stdout.trim() && { stdout: stdout.trim() }),
      stderr: this.#wasRefused && stderr ? `${stderr}\nerror: ${message}` : stderr || message,
      timestamp: new Date().toISOString(),
      duration: Date.now() - this.#startedAt,
      ...applicationControlAdvice({ text: [stdout, stderr, message].join('\n') }),
      ...this.#watch.advice(),
    }
  }
}

/** Some servers write everything to their error output, also that all is well, and their plug-ins print what they like. */
function levelOf(text: string): 'info' | 'warn' | 'error' {
  if (/error|exception|traceback|critical|fatal|failed/i.test(text)) return 'error'
  return /warn/i.test(text) ? 'warn' : 'info'
}
