import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

/** The user's documents folder. Linux desktops let the user choose it and name it in their language. */
export function documentsFolder(): string {
  const { env } = process
  if (process.platform === 'win32') return join(env.USERPROFILE || homedir(), 'Documents')
  const home = env.HOME || homedir()
  try {
    const choices = readFileSync(join(env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs'), 'utf8')
    const chosen = /^XDG_DOCUMENTS_DIR="(.+)"/m.exec(choices)?.[1]?.replace('$HOME', home)
    if (chosen?.startsWith('/')) return chosen
  } catch {
    // Not every desktop has the file.
  }
  return join(home, 'Documents')
}
