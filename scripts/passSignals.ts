import type { ChildProcess } from 'node:child_process'

/** What ends the command in the terminal ends the program that it started, too, and in good order. */
export function passSignals(child: ChildProcess): void {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      // Windows tells every program of a terminal by itself, and `kill` would end this one on the spot.
      if (process.platform !== 'win32') child.kill(signal)
    })
  }
}
