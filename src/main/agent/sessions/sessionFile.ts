/**
 * The runtime reads its session file line by line and appends to it. A line that a crash left half written would swallow
 * the next message, and with it everything that hangs on it.
 */
import { closeSync, fstatSync, ftruncateSync, openSync, readSync } from 'node:fs'
import type { SessionManager } from '@mariozechner/pi-coding-agent'
import { replaceFileSync } from '../../kernel/files/atomicFile.ts'

const BLOCK = 64 * 1024
const LINE_FEED = 10

/** Cuts off what follows the last complete line. */
export function cutTornLine(path: string) {
  const file = openSync(path, 'r+')
  try {
    const { size } = fstatSync(file)
    const block = Buffer.alloc(BLOCK)
    for (let end = size; end > 0; end -= BLOCK) {
      const start = Math.max(0, end - BLOCK)
      const length = readSync(file, block, 0, end - start, start)
      const lineEnd = block.subarray(0, length).lastIndexOf(LINE_FEED)
      if (lineEnd < 0) continue
      if (start + lineEnd + 1 < size) ftruncateSync(file, start + lineEnd + 1)
      return
    }
  } finally {
    closeSync(file)
  }
}

/**
 * Each line names the one before it, so a single one that the disk refused would part the conversation. After a failure the
 * next message brings the whole file anew, or else the end of the session, for which the answer is to be called.
 */
export function keepWhole(session: SessionManager, onFailure: (error: unknown) => void): () => void {
  const append = session._persist.bind(session)
  let isTorn = false

  function write(work: () => void) {
    try {
      work()
      isTorn = false
    } catch (error) {
      isTorn = true
      onFailure(error)
    }
  }

  session._persist = (entry) => write(() => (isTorn ? writeAnew(session) : append(entry)))
  return () => isTorn && write(() => writeAnew(session))
}

function writeAnew(session: SessionManager) {
  const file = session.getSessionFile()
  if (!file) return
  const lines = [session.getHeader(), ...session.getEntries()].map((line) => `${JSON.stringify(line)}\n`)
  replaceFileSync(file, lines.join(''))
  // It goes on with this one, whatever it had written.
  session.setSessionFile(file)
}
