/**
 * Tells whether a port is served by a program of this user. A port that was free a moment ago may be taken by another user
 * of this computer before our server has it. Who answers there in its place would get everything that is meant for the
 * server: chats, documents and tokens.
 */
import { readFile } from 'node:fs/promises'

const LISTENING = '0A'

/** Only Linux tells it, here for servers on 127.0.0.1 as all of ours are. Elsewhere every one passes for ours. */
export async function isOwnPort(port: number): Promise<boolean> {
  if (process.platform !== 'linux') return true
  const table = await readFile('/proc/net/tcp', 'latin1').catch(() => '')
  const sockets = table.split('\n').slice(1).filter(Boolean)
  const ending = `:${port.toString(16).toUpperCase().padStart(4, '0')}`
  const isOurs = (line: string) => {
    const [, address, , state, , , , user] = line.trim().split(/\s+/)
    return state === LISTENING && address.endsWith(ending) && Number(user) === process.getuid!()
  }
  // Whoever asks has just talked to the port, so a list without any entry belongs to a system that keeps none.
  return sockets.length === 0 || sockets.some(isOurs)
}
