/**
 * Finds and kills servers that an earlier run of the application left behind. Every launch takes fresh ports, so a
 * leftover would go on beside the new server until the GPU runs out of memory. A leftover is known by its command
 * line; what this run has started itself is always spared.
 */
import { readFileSync, readdirSync } from 'node:fs'
import { taskkillArguments } from '../../../kernel/processes/processTree.ts'
import type { Log } from '../../../observability/log.ts'
import { spawnProcessAsync } from './osProcessHelper.ts'

/**
 * Pieces of one command line, in order. Pieces, because Windows puts quotes around a path with a blank, so program and
 * script don't stand next to each other. Build them from absolute paths inside the service's own folder.
 */
export type ProcessSignature = string[]

interface StaleProcessGroup {
  name: string
  label?: string
  signatures: ProcessSignature[]
}

export interface ProcessEntry {
  pid: number
  ppid: number
  commandLine: string
}

interface KillStaleProcessesOptions {
  log: Log
  excludePids?: number[]
  /** The operating system, which tests replace. */
  system?: {
    platform: NodeJS.Platform
    pid: number
    snapshot(): Promise<ProcessEntry[]>
    kill(pid: number): Promise<void> | void
  }
}

const thisSystem = { platform: process.platform, pid: process.pid, snapshot: snapshotProcesses, kill: killStaleProcess }

/** Never fails: a sweep that can't be done must not hold up the start. */
export async function killStaleProcesses(
  groups: StaleProcessGroup[],
  options: KillStaleProcessesOptions,
): Promise<void> {
  const { log, excludePids = [], system = thisSystem } = options
  if (groups.length === 0) return
  let processes: ProcessEntry[]
  try {
    processes = await system.snapshot()
  } catch (error) {
    return log.warn(`Stale-process scan failed: ${error}`, groups[0]!.name)
  }
  const parents = new Map(processes.map(({ pid, ppid }) => [pid, ppid]))
  const spared = (pid: number) =>
    pid === system.pid || excludePids.includes(pid) || isDescendantOf(system.pid, pid, parents)

  for (const { name, label, signatures } of groups) {
    const tag = label ? `${name} ${label}` : name
    const stale = processes
      .filter((entry) =>
        signatures.some((signature) => matchesSignature(entry.commandLine, signature, system.platform)),
      )
      .map(({ pid }) => pid)
      .filter((pid) => !spared(pid))
    if (stale.length === 0) continue
    log.warn(`Found ${stale.length} stale ${tag} process(es) (${stale.join(', ')}); terminating before start`, name)
    for (const pid of stale) {
      try {
        await system.kill(pid)
      } catch (error) {
        log.warn(`Failed to kill stale ${tag} pid ${pid}: ${error}`, name)
      }
    }
  }
}

function matchesSignature(commandLine: string, signature: ProcessSignature, platform: NodeJS.Platform): boolean {
  // Windows may report a path in another case than the one that was launched.
  const comparable = (text: string) => (platform === 'win32' ? text.toLowerCase() : text)
  const line = comparable(commandLine)
  let position = 0
  for (const fragment of signature.map(comparable)) {
    const found = line.indexOf(fragment, position)
    if (found < 0) return false
    position = found + fragment.length
  }
  return signature.length > 0
}

/** Real trees are shallow; the limit ends a walk through reused ids that form a ring. */
function isDescendantOf(ancestor: number, pid: number, parents: Map<number, number>): boolean {
  let parent = parents.get(pid)
  for (let step = 0; step < 32 && parent !== undefined && parent > 0; step++) {
    if (parent === ancestor) return true
    parent = parents.get(parent)
  }
  return false
}

/** Every server waits for the list, and a Windows whose records are damaged never gives one. */
const LIST_LIMIT = { timeoutMs: 15_000 }

async function snapshotProcesses(): Promise<ProcessEntry[]> {
  if (process.platform === 'linux') return readLinuxProcesses()
  if (process.platform !== 'win32')
    return parsePosixSnapshot(await spawnProcessAsync('ps', ['-Awwo', 'pid=,ppid=,command='], LIST_LIMIT))
  // In the system's own encoding a path with the user's name could be unreadable.
  const query =
    '[Console]::OutputEncoding = [Text.UTF8Encoding]::new($false); ' +
    'Get-CimInstance Win32_Process | Select-Object ProcessId,ParentProcessId,CommandLine | ConvertTo-Json -Compress'
  return parseWindowsSnapshot(
    await spawnProcessAsync('powershell', ['-NoProfile', '-NonInteractive', '-Command', query], LIST_LIMIT),
  )
}

/** Linux tells it in files, in a fraction of the time that `ps` needs. */
export function readLinuxProcesses(): ProcessEntry[] {
  const pids = readdirSync('/proc').filter((name) => /^\d+$/.test(name))
  return pids.flatMap((pid) => {
    try {
      const commandLine = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').trim()
      if (!commandLine) return []
      const state = readFileSync(`/proc/${pid}/stat`, 'utf8')
      // The parent comes second after the name, which stands in brackets and may hold anything.
      const ppid = Number(state.slice(state.lastIndexOf(')') + 2).split(' ')[1])
      return [{ pid: Number(pid), ppid, commandLine }]
    } catch {
      // It has ended meanwhile.
      return []
    }
  })
}

export function parseWindowsSnapshot(text: string): ProcessEntry[] {
  const rows = [JSON.parse(text)].flat() as {
    ProcessId?: unknown
    ParentProcessId?: unknown
    CommandLine?: string | null
  }[]
  return rows
    .filter((row) => Number.isInteger(row.ProcessId))
    .map((row) => ({
      pid: row.ProcessId as number,
      ppid: Number.isInteger(row.ParentProcessId) ? (row.ParentProcessId as number) : 0,
      commandLine: row.CommandLine ?? '',
    }))
}

export function parsePosixSnapshot(text: string): ProcessEntry[] {
  return text.split(/\r?\n/).flatMap((line) => {
    const row = /^\s*(\d+)\s+(\d+)\s+(.*)$/.exec(line)
    return row ? [{ pid: Number(row[1]), ppid: Number(row[2]), commandLine: row[3]! }] : []
  })
}

async function killStaleProcess(pid: number): Promise<void> {
  if (process.platform === 'win32') {
    await spawnProcessAsync('taskkill', taskkillArguments(pid))
    return
  }
  try {
    process.kill(-pid, 'SIGKILL')
  } catch {
    process.kill(pid, 'SIGKILL')
  }
}
