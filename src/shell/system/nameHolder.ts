/**
 * Every user of this computer can take the name that the application listens under. Whoever does so in its place would
 * keep it from starting: it would take itself for the second instance.
 */
import { readdirSync, readFileSync, readlinkSync, statSync } from 'node:fs'
import { tryTo } from '../../common/lib/tryTo.ts'

/** Of a socket that takes calls. */
const LISTENING = '00010000'

/**
 * Whether it is another user's program that listens under this name; only Linux tells. Looks through all processes, which end
 * and close files meanwhile.
 */
export function isHeldByStranger(address: string): boolean {
  if (process.platform !== 'linux') return false
  const socket = findListener(address)
  // One of ours may end at this very moment.
  return socket !== undefined && !ownProcesses().some((id) => hasOpen(id, socket)) && findListener(address) === socket
}

function findListener(address: string): string | undefined {
  const ending = ` ${address.replace('\0', '@')}`
  const sockets = tryTo(() => readFileSync('/proc/net/unix', 'utf8')) ?? ''
  for (const line of sockets.split('\n')) {
    const [, , , flags, , , inode] = line.split(/\s+/)
    if (flags === LISTENING && line.endsWith(ending)) return `socket:[${inode}]`
  }
}

function ownProcesses(): string[] {
  const user = process.getuid!()
  const ids = readdirSync('/proc').filter((name) => /^\d+$/.test(name))
  return ids.filter((id) => tryTo(() => statSync(`/proc/${id}`).uid) === user)
}

function hasOpen(id: string, socket: string): boolean {
  const folder = `/proc/${id}/fd`
  const files = tryTo(() => readdirSync(folder)) ?? []
  return files.some((file) => tryTo(() => readlinkSync(`${folder}/${file}`)) === socket)
}
