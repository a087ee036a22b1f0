/**
 * The runtime reads its session file line by line and appends to it. A line that a crash left half written would swallow
 * the next message, and with it everything that hangs on it.
 */
import { closeSync, fstatSync, ftruncateSync, openSync, readSync } from 'node:fs'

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
