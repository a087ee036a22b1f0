/**
 * Debian starts its Chromium through a script that puts the administrator's settings together, which takes a tenth of
 * the time in which the window opens. Where they are as simple as those that Debian ships, they are read here and the
 * program behind the script is started at once.
 */
import { existsSync, readdirSync, readFileSync, realpathSync, statfsSync } from 'node:fs'
import { join } from 'node:path'

export interface BrowserProgram {
  program: string
  switches: string[]
}

const LAUNCHER = '/usr/bin/chromium'
const BEHIND_IT = '/usr/lib/chromium/chromium'
const SETTINGS = '/etc/chromium.d'

/** Debian's own rules: one file adds the extensions for browsing, which have no place in this window. */
const EXTENSIONS_FILE = 'extensions'
/** Another looks whether there is room for the pictures that the browser's processes share; without it, it crashes. */
const SHARED_MEMORY_FILE = 'dev-shm'
const ENOUGH_SHARED_MEMORY = 4_080_218_931

/** What to start for this program: itself, wherever that script isn't in front of it or does more than is known here. */
export function withoutLauncher(program: string): BrowserProgram {
  const asItIs = { program, switches: [] }
  try {
    if (realpathSync(program) !== LAUNCHER || !existsSync(BEHIND_IT)) return asItIs
    const settings = readdirSync(SETTINGS).map((name) => [name, readFileSync(join(SETTINGS, name), 'utf8')] as const)
    const { bavail, bsize } = statfsSync('/dev/shm')
    const switches = readSettings(Object.fromEntries(settings), bavail * bsize)
    return switches ? { program: BEHIND_IT, switches } : asItIs
  } catch {
    return asItIs
  }
}

/** `settings` are shell scripts by their names; nothing when one does what only a shell can. */
export function readSettings(settings: Record<string, string>, freeSharedMemory: number): string[] | undefined {
  const switches: string[] = []
  for (const [name, text] of Object.entries(settings)) {
    if (name === 'README' || name === EXTENSIONS_FILE || name.includes('.dpkg')) continue
    if (name === SHARED_MEMORY_FILE) {
      if (freeSharedMemory < ENOUGH_SHARED_MEMORY) switches.push('--disable-dev-shm-usage')
      continue
    }
    for (const line of text.split('\n').map((written) => written.trim())) {
      if (line === '' || line.startsWith('#') || /^export GOOGLE_\w+="[^"$`\\]*"$/.test(line)) continue
      const [, added] = /^export CHROMIUM_FLAGS="\$CHROMIUM_FLAGS ([^"'$`\\*?[]+)"$/.exec(line) ?? []
      if (added === undefined) return undefined
      switches.push(...added.split(/\s+/).filter(Boolean))
    }
  }
  return switches
}
