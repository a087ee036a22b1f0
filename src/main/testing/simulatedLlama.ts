/**
 * llama-server on a clock that the test holds, with the ways in which the real one goes wrong: it refuses to start, takes
 * very long to load, never says anything, doesn't end when it is told to, or ends in the middle of an answer.
 */
import type { ChildProcess } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { PassThrough } from 'node:stream'
import type { TestClock } from '../kernel/orchestrator/testing/clock.ts'

/** How the next start goes. */
export type Launch = 'fine' | 'slow' | 'refuses' | 'silent' | 'stubborn'

/** What a model does with the conversation that it gets: one step for each of its calls. */
export type Step =
  | { do: 'say'; ms: number }
  | { do: 'call'; ms: number; tools: { name: string; input: object }[] }
  | { do: 'fail' }

/**
 * Milliseconds on the test's clock from the start until the server is ready. For `refuses` it is
 * the time until the program exits, and with `Infinity` the server is never ready.
 */
const LOADING_MS: Record<Launch, number> = { fine: 150, slow: 200_000, refuses: 40, silent: Infinity, stubborn: 150 }
/**
 * An answer takes this many equal waits. With `ms: 400` words come at 100, 200 and 300, and the
 * ending at 400.
 */
const TOKENS = 4

export type SimulatedLlama = ReturnType<typeof createSimulatedLlama>

interface Server {
  /**
   * Kept as text, to be compared with the `port` of a URL.
   */
  port: string
  model: string
  launch: Launch
  readyAt: number
  /**
   * Fires when the process exits, and so breaks off the answers still under way.
   */
  ended: AbortController
  exit(code: number | null, signal: NodeJS.Signals | null): void
}

export function createSimulatedLlama(clock: TestClock) {
  // Used up from the front, one for each start; when none is left, a start goes fine.
  const launches: Launch[] = []
  // Holds the running servers only: being in this map is what counts as alive.
  const servers = new Map<ChildProcess, Server>()
  let lastPid = 1000

  function spawn(args: string[]): ChildProcess {
    const launch = launches.shift() ?? 'fine'
    const valueOf = (flag: string) => args[args.indexOf(flag) + 1] ?? ''
    const child = Object.assign(new EventEmitter(), {
      pid: (lastPid += 1),
      exitCode: null as number | null,
      signalCode: null as NodeJS.Signals | null,
      killed: false,
      stdout: new PassThrough(),
      stderr: new PassThrough(),
      // A stubborn server ends on SIGKILL alone. The exit follows 30 ms later, as a process
      // doesn't end within the call, and the answer is `true` even when the signal is ignored.
      kill(signal: NodeJS.Signals) {
        if (signal === 'SIGKILL' || launch !== 'stubborn') {
          void clock.sleep(30).then(() => server.exit(null, signal))
        }
        return true
      },
    })
    const server: Server = {
      port: valueOf('--port'),
      model: valueOf('--model') || valueOf('-m'),
      launch,
      readyAt: clock.now() + LOADING_MS[launch],
      ended: new AbortController(),
      exit(code, signal) {
        // Makes the exit happen once: after two kills, or a crash before a kill's 30 ms are over,
        // the later call finds nothing to delete.
        if (!servers.delete(child as unknown as ChildProcess)) return
        // The codes are set before `exit` is emitted, so that listeners find them on the child.
        Object.assign(child, { exitCode: code, signalCode: signal })
        server.ended.abort()
        child.stdout.end()
        child.stderr.end()
        child.emit('exit', code, signal)
      },
    }
    servers.set(child as unknown as ChildProcess, server)
    if (launch === 'refuses') void clock.sleep(LOADING_MS.refuses).then(() => server.exit(1, null))
    return child as unknown as ChildProcess
  }

  function at(url: string): Server {
    const { port } = new URL(url)
    const server = servers.values().find((one) => one.port === port)
    // Nobody listens at the port, so this fails in the words of a real `fetch`.
    if (!server) throw new Error('fetch failed')
    return server
  }

  async function health(url: string, signal?: AbortSignal | null): Promise<Response> {
    // The wait comes before the lookup, so a server that ends in between is no longer found. One
    // started at 0 with 150 ms to load answers 503 to a question at 147 and 200 to one at 148.
    await clock.sleep(2, signal ?? undefined)
    const server = at(url)
    if (server.launch === 'silent') {
      await clock.sleep(1000, signal ?? undefined)
      throw new Error('The operation timed out')
    }
    return new Response('', { status: clock.now() < server.readyAt ? 503 : 200 })
  }

  /** An answer in pieces, which breaks off with its server. */
  async function complete(url: string, step: Step, signal?: AbortSignal | null): Promise<Response> {
    await clock.sleep(2, signal ?? undefined)
    const server = at(url)
    if (clock.now() < server.readyAt) return Response.json({ error: { message: 'Loading model' } }, { status: 503 })
    if (step.do === 'fail') return Response.json({ error: { message: 'out of slots' } }, { status: 500 })
    // Either the server's end or the caller's own signal breaks the answer off.
    return answer(clock, step, AbortSignal.any([server.ended.signal, ...(signal ? [signal] : [])]))
  }

  return {
    spawn,
    health,
    complete,
    willLaunch: (launch: Launch) => void launches.push(launch),
    forgetLaunches: () => void launches.splice(0),
    /** The port that somebody had, unless it is taken. */
    freePort(had: number, first: number) {
      const taken = new Set([...servers.values()].map(({ port }) => Number(port)))
      let port = had
      // A taken port leads to `first` and from there upwards: had 9000, first 8000, both taken,
      // gives 8001.
      while (taken.has(port)) port = port === had && had !== first ? first : port + 1
      return port
    },
    children: () => [...servers.keys()],
    /** The models on the card, also those that still load. */
    models: () => [...servers.values()].map(({ model }) => model),
    // A map keeps its order of insertion, so this hits the longest running server, without delay.
    // With none running nothing happens.
    crash: () => servers.values().next().value?.exit(null, 'SIGSEGV'),
  }
}

/** An event stream as model servers send it. */
export function answer(clock: TestClock, step: Exclude<Step, { do: 'fail' }>, ended: AbortSignal): Response {
  const encoder = new TextEncoder()
  let sent = 0
  const event = (delta: object, finish_reason: string | null = null) =>
    encoder.encode(`data: ${JSON.stringify({ id: 'a', choices: [{ index: 0, delta, finish_reason }] })}\n\n`)
  const body = new ReadableStream<Uint8Array>({
    async pull(controller) {
      // If the wait rejects, the stream fails with it, and the reader loses the answer midway.
      await clock.sleep(step.ms / TOKENS, ended)
      sent += 1
      if (sent < TOKENS) return controller.enqueue(event({ role: 'assistant', content: 'word ' }))
      if (step.do === 'call') {
        // The arguments are sent as JSON text within the JSON, all in one piece.
        const tool_calls = step.tools.map(({ name, input }, index) => ({
          index,
          id: `call-${index}`,
          type: 'function',
          function: { name, arguments: JSON.stringify(input) },
        }))
        controller.enqueue(event({ tool_calls }))
      }
      controller.enqueue(event({}, step.do === 'call' ? 'tool_calls' : 'stop'))
      controller.enqueue(encoder.encode('data: [DONE]\n\n'))
      controller.close()
    },
  })
  return new Response(body, { headers: { 'content-type': 'text/event-stream' } })
}
