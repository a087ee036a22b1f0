/**
 * Where the browser keeps its own passwords on Linux. On some desktops it counts on the desktop's key ring; when none
 * is running there, it stalls or asks for one at every start. Then it is told to do without.
 */
import { spawnSync } from 'node:child_process'

/** Names in XDG_CURRENT_DESKTOP for which Chromium chooses the GNOME key ring. */
const GNOME_KEY_RING_DESKTOPS = new Set(['GNOME', 'Unity', 'XFCE', 'X-Cinnamon', 'Deepin', 'Pantheon', 'UKUI'])

const KEY_RING = 'org.freedesktop.secrets'
const BUS = 'org.freedesktop.DBus'
const BUS_PATH = '/org/freedesktop/DBus'
/** Both ask the message bus whether a key ring runs. */
const PROBES: [tool: string, args: string[]][] = [
  [
    'gdbus',
    ['call', '--session', '--dest', BUS, '--object-path', BUS_PATH, '--method', `${BUS}.NameHasOwner`, KEY_RING],
  ],
  ['busctl', ['--user', 'call', BUS, BUS_PATH, BUS, 'NameHasOwner', 's', KEY_RING]],
]

/** 'basic' when the browser must do without a key ring; nothing leaves the choice to it. */
export function choosePasswordStore(): 'basic' | undefined {
  const forced = shouldForceBasicPasswordStore({
    platform: process.platform,
    currentDesktop: process.env.XDG_CURRENT_DESKTOP,
    passwordStoreChosen: process.argv.some((argument) => argument.startsWith('--password-store')),
    hasSecretService: probeFreedesktopSecretService,
  })
  return forced ? 'basic' : undefined
}

export function shouldForceBasicPasswordStore(facts: {
  platform: NodeJS.Platform
  currentDesktop: string | undefined
  /** An explicit choice on the command line is never overridden. */
  passwordStoreChosen: boolean
  /** Asked last, since it starts a program. */
  hasSecretService(): boolean
}): boolean {
  return (
    facts.platform === 'linux' &&
    !facts.passwordStoreChosen &&
    xdgDesktopSelectsGnomeLibsecret(facts.currentDesktop) &&
    !facts.hasSecretService()
  )
}

function xdgDesktopSelectsGnomeLibsecret(currentDesktop: string | undefined): boolean {
  return (currentDesktop ?? '').split(':').some((name) => GNOME_KEY_RING_DESKTOPS.has(name))
}

/** Asks the session's message bus. When nobody can be asked, the browser's own choice stands. */
function probeFreedesktopSecretService(): boolean {
  for (const [tool, args] of PROBES) {
    const { status, stdout } = spawnSync(tool, args, { encoding: 'utf8', timeout: 1000 })
    if (status === 0) return parseNameHasOwnerReply(stdout)
  }
  return true
}

export function parseNameHasOwnerReply(reply: string): boolean {
  return reply.trim() === '(true,)' || reply.trim() === 'b true'
}
