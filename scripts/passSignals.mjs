/**
 * What ends a command ends the program that it started, too, and in good order. Plain JavaScript, for the Node.js that the
 * machine has.
 */
import { readFileSync } from 'node:fs'

const WATCH_MS = 1000
/** Whoever ends npm while it still sets up wants no application, either. */
const starters = findStarters()

/** @param {import('node:child_process').ChildProcess} child */
export function passSignals(child) {
  const isWindows = process.platform === 'win32'
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, () => {
      // Windows tells every program of a terminal by itself, and `kill` would end this one on the spot.
      if (!isWindows) child.kill(signal)
    })
  }
  // Ended by its process id alone, npm tells nobody but the shell between us, which passes nothing on.
  if (isWindows || !process.env.npm_lifecycle_event) return
  const watch = setInterval(() => {
    if (findStarters() === starters) return
    clearInterval(watch)
    child.kill('SIGTERM')
  }, WATCH_MS)
  watch.unref()
}

/** The shell and npm. When one is gone, its child gets another parent. */
function findStarters() {
  const shell = process.ppid
  try {
    const [, npm] = /\) \S+ (\d+)/.exec(readFileSync(`/proc/${shell}/stat`, 'utf8')) ?? []
    return `${shell} ${npm}`
  } catch {
    return `${process.ppid}`
  }
}
