/** Gives each server a port of its range on which nothing listens now. */
import { createServer } from 'node:net'

/** A port given out a moment ago is free only until its server has started. */
const REMEMBER_MS = 15_000
const givenOut = new Map<number, number>()

/** The first free port from `first` to `last`, both included. */
export async function findFreePort(first: number, last: number): Promise<number> {
  for (let port = first; port <= last; port++) {
    if ((givenOut.get(port) ?? -Infinity) > Date.now() - REMEMBER_MS) continue
    givenOut.set(port, Date.now())
    if (await canListen(port)) return port
    givenOut.delete(port)
  }
  throw new Error(`No free port between ${first} and ${last}. Close programs that use these ports and try again.`)
}

export function canListen(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const server = createServer()
    server.once('error', () => resolve(false))
    server.listen({ port, host: '127.0.0.1', exclusive: true }, () => server.close(() => resolve(true)))
  })
}
