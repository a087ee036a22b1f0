/** Ends a program with everything that it has started. It leads a process group of its own, except on Windows. */
import { spawn, type ChildProcess } from 'node:child_process'

/** Signals the group that the child leads; false when there is none. */
export function signalGroup(child: ChildProcess, signal: NodeJS.Signals): boolean {
  try {
    return process.kill(-child.pid!, signal)
  } catch {
    return false
  }
}

/** Also true for a program that could not be started and has said so. */
export function hasEnded(child: ChildProcess): boolean {
  return child.exitCode !== null || child.signalCode !== null
}

/** Ends the child and everything that it has started, at once. */
export function killTree(child: ChildProcess, platform = process.platform): void {
  if (platform !== 'win32') {
    if (!signalGroup(child, 'SIGKILL')) child.kill('SIGKILL')
  } else if (child.pid !== undefined && !hasEnded(child)) {
    // Windows knows no groups, and soon gives the number of one that has ended to another program.
    const killer = spawn('taskkill', taskkillArguments(child.pid), { stdio: 'ignore', windowsHide: true })
    killer.on('error', () => child.kill()).on('exit', (code) => code !== 0 && child.kill())
  }
}

export function taskkillArguments(pid: number): string[] {
  return ['/PID', String(pid), '/T', '/F']
}
