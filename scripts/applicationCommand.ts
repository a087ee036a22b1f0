import { join } from 'node:path'

/** Left to itself, the C library keeps each large piece of memory that was given back: a hundred megabytes after some hours. */
const GIVES_BACK = 'MALLOC_MMAP_THRESHOLD_=131072'

/** What starts the application that was built into `dist`. On Linux its browser sets out at the same time. */
export function applicationCommand(dist: string): string[] {
  // Room for what it makes while it starts: otherwise it stops several times to clean up. It gives the room back when the
  // user pauses.
  const main = [process.execPath, '--min-semi-space-size=16', join(dist, 'main.js')]
  return process.platform === 'linux' ? ['/bin/sh', join(dist, 'headStart.sh'), 'env', GIVES_BACK, ...main] : main
}
