/**
 * Every program that the application starts, from its spawn to its end. Each one leads a process group of its own
 * (except on Windows), so that its whole tree can be ended; whatever a program leaves behind when it exits is ended
 * with it. When the application itself ends without a proper shutdown, the last lines of this file still end what
 * runs; only a SIGKILL escapes them, and then the next start finds the leftovers (`staleProcesses.ts`).
 */
import { spawn, spawnSync, type ChildProcess, type SpawnOptions } from 'node:child_process'
import { existsSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import { signalGroup, taskkillArguments } from '../../../kernel/processes/processTree.ts'

const running = new Map<ChildProcess, string>()
let closing = false
/** Linux ends a program together with the one that started it, if it is asked to. */
const SETPRIV = '/usr/bin/setpriv'
const DIE_WITH_PARENT = ['--pdeathsig', 'KILL', '--']
let canDieWithParent: boolean | undefined

interface OwnedSpawnOptions extends Omit<SpawnOptions, 'detached' | 'shell'> {
  /** Who answers for the process, such as a service id. */
  owner: string
}

/**
 * Starts a server that lives until `terminateProcessTree` ends it. A missing program still gives a handle, without a
 * process id, whose `error` event tells why; one that Windows refuses to run throws, and so does every start once the
 * application has begun to end.
 */
export function spawnBackend(command: string, args: string[], options: OwnedSpawnOptions): ChildProcess {
  if (closing) throw new Error(`${options.owner} can't start a process: the application is closing`)
  const server = spawnOwned(command, args, options)
  if (server.pid !== undefined && process.platform !== 'win32') watchOver(server, server.pid)
  return server
}

/**
 * The system ends a server with its killed application, but not what the server has started, such as the program behind a
 * launcher. A shell beside it does, as soon as its own input ends.
 */
function watchOver(server: ChildProcess, group: number) {
  const guard = spawn('/bin/sh', ['-c', 'read -r _; kill -s KILL -- "-$0"', String(group)], {
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  })
  guard.on('error', () => {}).unref()
  server.once('exit', () => guard.kill('SIGKILL'))
}

/**
 * A killed application would else leave its server behind, and with it a model that fills the graphics card; or an
 * installation, which would go on writing into what the next start puts back.
 */
function endsWithParent(command: string): boolean {
  // A missing program has to fail as such.
  if (process.platform !== 'linux' || !isAbsolute(command) || !existsSync(command)) return false
  canDieWithParent ??= spawnSync(SETPRIV, [...DIE_WITH_PARENT, '/bin/true']).status === 0
  return canDieWithParent
}

/** For short commands too, which the shutdown itself may still need. */
export function spawnOwned(command: string, args: string[], { owner, ...options }: OwnedSpawnOptions): ChildProcess {
  const [program, own] = endsWithParent(command) ? [SETPRIV, [...DIE_WITH_PARENT, command, ...args]] : [command, args]
  const child = spawn(program, own, { windowsHide: true, ...options, detached: process.platform !== 'win32' })
  // Without any listener a failed start would end the application; who wants to know the reason listens as well.
  child.on('error', () => {})
  if (child.pid === undefined) return child
  if (running.size === 0) process.on('exit', killAllNow)
  running.set(child, owner)
  child.once('exit', () => {
    running.delete(child)
    if (running.size === 0) process.off('exit', killAllNow)
    if (process.platform !== 'win32') signalGroup(child, 'SIGKILL')
  })
  return child
}

export function ownedPids(owner: string): number[] {
  return [...running].filter(([, name]) => name === owner).map(([child]) => child.pid!)
}

/** For the shutdown: from now on no server can be started. Short commands still can, as ending a server may need one. */
export function refuseNewBackends(): void {
  closing = true
}

export function runningProcesses(): { child: ChildProcess; owner: string }[] {
  return [...running].map(([child, owner]) => ({ child, owner }))
}

function killAllNow(): void {
  for (const child of running.keys()) {
    if (process.platform === 'win32') spawnSync('taskkill', taskkillArguments(child.pid!), { windowsHide: true })
    else signalGroup(child, 'SIGKILL')
  }
}
