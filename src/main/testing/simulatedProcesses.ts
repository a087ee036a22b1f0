/**
 * The servers that the application starts, on a clock that the test holds, with the ways in which a start goes wrong: the
 * program refuses, takes very long, never says anything, or doesn't end when it is told to.
 */
import type { ChildProcess } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { PassThrough } from 'node:stream'
import type { TestClock } from '../kernel/orchestrator/testing/clock.ts'

export type Launch = 'fine' | 'slow' | 'refuses' | 'silent' | 'stubborn'

interface SimulatedServer {
  owner: string
  port: number
  args: string[]
  launch: Launch
  readyAt: number
  ended: AbortSignal
  exit(code: number | null, signal: NodeJS.Signals | null): void
}

export type SimulatedProcesses = ReturnType<typeof createSimulatedProcesses>

const LOADING_MS: Record<Launch, number> = { fine: 250, slow: 200_000, refuses: 40, silent: Infinity, stubborn: 150 }

export function createSimulatedProcesses(clock: TestClock) {
  const launches: Launch[] = []
  const servers = new Map<ChildProcess, SimulatedServer>()
  let isClosing = false

  function spawn(owner: string, args: string[]): ChildProcess {
    if (isClosing) throw new Error('the application is closing')
    const launch = launches.shift() ?? 'fine'
    const ended = new AbortController()
    // It has no process id: a real program may have the number, and would be ended in its place.
    const child = Object.assign(new EventEmitter(), {
      exitCode: null as number | null,
      signalCode: null as NodeJS.Signals | null,
      killed: false,
      stdout: new PassThrough(),
      stderr: new PassThrough(),
      kill(signal: NodeJS.Signals) {
        if (signal === 'SIGKILL' || launch !== 'stubborn') void clock.sleep(30).then(() => exit(null, signal))
        return true
      },
    }) as unknown as ChildProcess

    function exit(exitCode: number | null, signalCode: NodeJS.Signals | null) {
      if (!servers.delete(child)) return
      Object.assign(child, { exitCode, signalCode })
      ended.abort()
      for (const stream of [child.stdout, child.stderr]) (stream as PassThrough).end()
      child.emit('exit', exitCode, signalCode)
    }

    const port = Number(args[args.indexOf('--port') + 1])
    const readyAt = clock.now() + LOADING_MS[launch]
    servers.set(child, { owner, port, args, launch, readyAt, ended: ended.signal, exit })
    if (launch === 'refuses') void clock.sleep(LOADING_MS.refuses).then(() => exit(1, null))
    return child
  }

  function at(url: string): SimulatedServer {
    const server = servers.values().find(({ port }) => port === Number(new URL(url).port))
    if (!server) throw new Error('fetch failed')
    return server
  }

  return {
    spawn,
    at,
    of: (owner: string) => [...servers.values()].filter((server) => server.owner === owner),
    running: () => Array.from(servers, ([child, { owner }]) => ({ child, owner })),
    willLaunch: (launch: Launch) => void launches.push(launch),
    forgetLaunches: () => void launches.splice(0),
    refuseMore: () => void (isClosing = true),

    /** Its health address. */
    async health(url: string, signal?: AbortSignal | null): Promise<Response> {
      await clock.sleep(2, signal ?? undefined)
      const server = at(url)
      if (server.launch === 'silent') {
        await clock.sleep(1000, signal ?? undefined)
        throw new Error('The operation timed out')
      }
      return new Response('', { status: clock.now() < server.readyAt ? 503 : 200 })
    },

    /** The port that somebody had, unless it is taken. */
    freePort(had: number, first: number) {
      const taken = new Set([...servers.values()].map(({ port }) => port))
      let port = had
      while (taken.has(port)) port = port === had && had !== first ? first : port + 1
      return port
    },
  }
}
