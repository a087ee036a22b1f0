/**
 * Gives each server a port of its range on which nothing listens now. The port stays free until its server has started,
 * which may be an installation later, and nobody else must get it meanwhile: neither another server of this application
 * nor another Zembrix that starts in the same moment. So a port that was given out is never given out again, and the
 * same number is held for UDP, which none of the servers uses, until this process ends.
 */
import { createSocket, type Socket } from 'node:dgram'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { hasErrorCode } from '../../../common/lib/hasErrorCode.ts'

const givenOut = new Set<number>()

/**
 * The first free port from `first` to `last`, both included. Who starts its server anew names the port that it `had`
 * and keeps it, unless somebody else listens there now.
 */
export async function findFreePort(first: number, last: number, had?: number): Promise<number> {
  if (had !== undefined && (await canListen(had))) return had
  for (let port = first; port <= last; port++) {
    if (givenOut.has(port) || isForClients(port)) continue
    givenOut.add(port)
    const claim = await claimPort(port)
    if (claim && (await canListen(port))) return port
    claim?.close()
    givenOut.delete(port)
  }
  throw new Error(`No free port between ${first} and ${last}. Close programs that use these ports and try again.`)
}

/**
 * Linux gives even numbers to the near ends of connections. One that asks whether the server on this very port is up
 * would now and then reach itself, and hold the port for a minute.
 */
function isForClients(port: number): boolean {
  return process.platform === 'linux' && port % 2 === 0
}

/** Nothing when another process has it. A claim that the system refuses for another reason is no obstacle. */
async function claimPort(port: number): Promise<Socket | undefined> {
  const claim = createSocket('udp4').unref()
  claim.on('error', () => {})
  claim.bind(port, '127.0.0.1')
  try {
    await once(claim, 'listening')
  } catch (error) {
    if (hasErrorCode(error, 'EADDRINUSE')) return void claim.close()
  }
  return claim
}

function canListen(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const server = createServer()
    server.once('error', () => resolve(false))
    server.listen({ port, host: '127.0.0.1', exclusive: true }, () => server.close(() => resolve(true)))
  })
}
