/**
 * What a command of the real computer writes. The agent gets the end of it, and the whole in a file, of which only so
 * much is kept: a command may write for as long as it runs.
 */
import { closeSync, openSync, writeSync } from 'node:fs'

/** What an agent is shown of a command's output. */
const SHOWN_LINES = 1500
const SHOWN_BYTES = 40_000
const KEPT_BYTES = 64 * 1024 * 1024
/** How often somebody who watches sees what is new. */
const TOLD_EVERY_MS = 100

interface CommandOutput {
  add(data: Buffer): void
  /** To be called once: nothing can be added after it. */
  end(): string
}

/** `file` is written only when there is more than is shown. */
export function createCommandOutput(file: () => string, onText: (text: string) => void): CommandOutput {
  const last: Buffer[] = []
  let lastBytes = 0
  let keeping: { path: string; descriptor: number; bytes: number } | undefined
  let failure: unknown
  let next: NodeJS.Timeout | undefined

  function keep(data: Buffer) {
    if (failure) return
    try {
      if (!keeping) {
        const path = file()
        keeping = { path, descriptor: openSync(path, 'wx', 0o600), bytes: 0 }
      }
      const room = data.subarray(0, KEPT_BYTES - keeping.bytes)
      if (room.length > 0) keeping.bytes += writeSync(keeping.descriptor, room)
    } catch (error) {
      failure = error
    }
  }

  const isShortened = () => keeping !== undefined || failure !== undefined
  const textSoFar = () => Buffer.concat(last).toString()

  return {
    add(data) {
      last.push(data)
      lastBytes += data.length
      if (isShortened()) keep(data)
      else if (lastBytes > SHOWN_BYTES) last.forEach(keep)
      while (lastBytes - last[0]!.length > SHOWN_BYTES) lastBytes -= last.shift()!.length
      next ??= setTimeout(() => {
        next = undefined
        onText(endOfOutput(textSoFar()))
      }, TOLD_EVERY_MS)
    },
    end() {
      clearTimeout(next)
      const text = textSoFar()
      if (!isShortened() && text === endOfOutput(text)) return text
      if (!isShortened()) last.forEach(keep)
      if (keeping) closeSync(keeping.descriptor)
      return shortened(text, whereItIs())
    },
  }

  function whereItIs(): string {
    if (failure || !keeping) return `the whole output could not be kept: ${failure}`
    return keeping.bytes < KEPT_BYTES
      ? `the whole output is in ${keeping.path}`
      : `its first ${KEPT_BYTES / 1024 / 1024} MB are in ${keeping.path}`
  }
}

export function endOfOutput(output: string): string {
  return output.split('\n').slice(-SHOWN_LINES).join('\n').slice(-SHOWN_BYTES)
}

export function shortened(output: string, whereItIs: string): string {
  return `[The beginning is left out; ${whereItIs}]\n${endOfOutput(output)}`
}
