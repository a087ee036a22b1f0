/**
 * The keys of our own servers on this computer. Such a server answers whoever finds its port: every web page in the user's
 * browser and every other user of the machine. So each start gives it a new key, and every request of ours carries that one.
 * It lives in memory and in the server's environment, and is never written anywhere.
 */
import { randomBytes } from 'node:crypto'

/** By port. A server that has ended leaves its key here, which opens nothing any more. */
const keys = new Map<string, string>()

/** For a server that is about to start there. */
export function makeServerKey(port: number): string {
  const key = randomBytes(32).toString('hex')
  keys.set(String(port), key)
  return key
}

/** Nothing for a server that isn't ours. */
export function serverKeyFor(url: string): string | undefined {
  const { hostname, port } = URL.parse(url) ?? {}
  return hostname === '127.0.0.1' && port ? keys.get(port) : undefined
}
