/**
 * Lets one instance run at a time. The running one listens under a name that belongs to the application's data folder;
 * a second start tells it its arguments and learns that it is the second. The name is no file (an abstract socket, or a
 * pipe on Windows), so it is gone the moment its process is, however that ended.
 */
import { connect, createServer, type Server } from 'node:net'
import { userInfo } from 'node:os'
import { tryTo } from '../../common/lib/tryTo.ts'
import { isHeldByStranger } from './nameHolder.ts'

export interface InstanceLock {
  release(): void
}

type OnSecondInstance = (argv: string[]) => void

const GREETING = 'zembrix'
/** Bytes that Linux allows a name, without the zero in front. */
const LONGEST_NAME = 107
/** A running instance whose event loop is busy still answers within it. */
const ANSWER_TIMEOUT_MS = 5000
/** Characters; more than any start of the application has. Every user of the computer can write to the name. */
const LONGEST_MESSAGE = 100_000
const MOST_CALLERS = 8

/** `folder` names the application's data; nothing when another instance works with it. */
export async function requestSingleInstance(
  folder: string,
  onSecondInstance: OnSecondInstance,
): Promise<InstanceLock | null> {
  const address = instanceAddress(folder)
  for (;;) {
    const server = await listen(address, onSecondInstance)
    if (server) return { release: () => void server.close() }
    // Better without a name than not at all.
    if (isHeldByStranger(address)) return { release: () => {} }
    if (await tellRunningInstance(address)) return null
    // It has ended in between: its name is free now.
  }
}

function listen(address: string, onSecondInstance: OnSecondInstance): Promise<Server | undefined> {
  const server = createServer((socket) => {
    let text = ''
    socket
      .setEncoding('utf8')
      .on('error', () => {})
      .setTimeout(ANSWER_TIMEOUT_MS, () => void socket.destroy())
      .on('data', (part: string) => {
        text += part
        if (text.length > LONGEST_MESSAGE) return void socket.destroy()
        if (!part.endsWith('\n')) return
        const argv = parseArguments(text)
        if (argv) onSecondInstance(argv)
        socket.end(GREETING)
      })
  })
  server.maxConnections = MOST_CALLERS
  return new Promise((resolve, reject) => {
    server.on('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') resolve(undefined)
      else reject(error)
    })
    server.listen(address, () => resolve(server.unref()))
  })
}

function tellRunningInstance(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address, () => socket.write(JSON.stringify(process.argv) + '\n'))
    const settle = (isRunning: boolean) => {
      socket.destroy()
      resolve(isRunning)
    }
    socket.setEncoding('utf8').on('data', (text) => settle(String(text) === GREETING))
    socket.on('error', () => settle(false))
    // Somebody took the call: an instance that is stuck still is the one that runs.
    socket.setTimeout(ANSWER_TIMEOUT_MS, () => settle(true))
  })
}

/** Every program on this computer can reach the name, so nothing is taken for granted. */
function parseArguments(text: string): string[] | undefined {
  const argv = tryTo<unknown>(() => JSON.parse(text))
  return Array.isArray(argv) && argv.every((entry) => typeof entry === 'string') ? argv : undefined
}

export function instanceAddress(folder: string): string {
  const owner = `${userInfo().username}:${folder}`
  const name = `zembrix-${owner}`
  if (process.platform === 'linux' && Buffer.byteLength(name) <= LONGEST_NAME) return `\0${name}`
  // Imported, it would hold up every start: the browser waits until nobody else runs.
  const { createHash } = process.getBuiltinModule('node:crypto')
  const hash = createHash('sha256').update(owner).digest('hex').slice(0, 24)
  return process.platform === 'win32' ? `\\\\.\\pipe\\zembrix-${hash}` : `\0zembrix-${hash}`
}
