/**
 * The secret that lets only this application talk to a Python server of its own. It is new at every spawn, lives in
 * memory and in the server's environment, and is never written anywhere.
 */
import { randomBytes } from 'node:crypto'

export function drawLoopbackToken(): string {
  return randomBytes(32).toString('hex')
}
