import { join } from 'node:path'

/** What starts the application that was built into `dist`. On Linux its browser sets out at the same time. */
export function applicationCommand(dist: string): string[] {
  const main = [process.execPath, join(dist, 'main.js')]
  return process.platform === 'linux' ? ['/bin/sh', join(dist, 'headStart.sh'), ...main] : main
}
