/**
 * Gives each server a port of its range on which nothing listens now. The port stays free until its server has started,
 * and another Zembrix that starts in the same moment must not take it too. So whoever gives a port out holds the same
 * number for UDP, which none of the servers uses, until this process ends.
 */
import { createSocket } from 'node:dgram'
import { createServer } from 'node:net'

/** A port given out a moment ago is free only until its server has started. */
const REMEMBER_MS = 15_000
const givenOut = new Map<number, number>()
const claimed = new Set<number>()

/** The first free port from `first` to `last`, both included. */
export async function findFreePort(first: number, last: number): Promise<number> {
  for (let port = first; port <= last; port++) {
    if ((givenOut.get(port) ?? -Infinity) > Date.now() - REMEMBER_MS) continue
    givenOut.set(port, Date.now())
    if ((await claim(port)) && (await canListen(port))) return port
    givenOut.delete(port)
  }
  throw new Error(`No free port between ${first} and ${last}. Close programs that use these ports and try again.`)
}

/** False when another process has it. */
async function claim(port: number): Promise<boolean> {
  if (claimed.has(port)) return true
  return new Promise((resolve) => {
    const socket = createSocket('udp4').unref()
    socket.on('error', (error: NodeJS.ErrnoException) => {
      socket.close()
      resolve(error.code !== 'EADDRINUSE')
    })
    socket.bind(port, '127.0.0.1', () => {
      claimed.add(port)
      resolve(true)
    })
  })
}

export function canListen(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const server = createServer()
    server.once('error', () => resolve(false))
    server.listen({ port, host: '127.0.0.1', exclusive: true }, () => server.close(() => resolve(true)))
  })
}
