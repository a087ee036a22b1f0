/**
 * Whether the browser can lock its pages in. As root it can't, and on Linux it needs namespaces that an ordinary user may
 * make, or a helper of its own that belongs to root; without either it wouldn't even start.
 */
import { readFileSync, realpathSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { tryTo } from '../../common/lib/tryTo.ts'

export interface System {
  platform: NodeJS.Platform
  userId: number | undefined
  /** A file's text, or nothing. */
  read(path: string): string | undefined
  isRootsHelper(path: string): boolean
}

const NAMESPACES = ['/proc/sys/user/max_user_namespaces', '/proc/sys/kernel/unprivileged_userns_clone']
const SET_USER_ID = 0o4000

/** Nothing when the sandbox works. */
export function sandboxSwitches(program: string, system = thisSystem): string[] {
  return whyNoSandbox(program, system) ? ['--no-sandbox'] : []
}

/** For the log. */
export function whyNoSandbox(program: string, system = thisSystem): string | undefined {
  if (system.platform !== 'linux') return undefined
  if (system.userId === 0) return 'it runs as root'
  const isForbidden = NAMESPACES.some((path) => system.read(path)?.trim() === '0')
  return isForbidden && !system.isRootsHelper(join(dirname(program), 'chrome-sandbox'))
    ? 'this system lets no user make namespaces (user.max_user_namespaces, kernel.unprivileged_userns_clone)'
    : undefined
}

const thisSystem: System = {
  platform: process.platform,
  userId: process.getuid?.(),
  read: (path) => tryTo(() => readFileSync(path, 'utf8')),
  isRootsHelper: (path) =>
    tryTo(() => {
      const { uid, mode } = statSync(realpathSync(path))
      return uid === 0 && (mode & SET_USER_ID) !== 0
    }) ?? false,
}
