import { homedir } from 'node:os'
import { join } from 'node:path'

/** Where the operating system wants an application to keep what is its own: the browser's profile, keys, locks. */
export function appDataFolder(): string {
  const { env } = process
  switch (process.platform) {
    case 'win32':
      return join(env.APPDATA || join(homedir(), 'AppData', 'Roaming'), 'Zembrix')
    case 'darwin':
      return join(homedir(), 'Library', 'Application Support', 'Zembrix')
    default:
      return join(env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'zembrix')
  }
}
