/**
 * Finds the browser that draws the application's windows: what the user chose, then the search path, then the places
 * where installers put browsers without adding them to it.
 */
import { accessSync, constants, statSync } from 'node:fs'
import { posix, win32 } from 'node:path'

/**
 * What the search reads of the computer comes through this parameter, so a caller can have it
 * search another platform, environment or set of files.
 */
interface BrowserPlaces {
  platform: NodeJS.Platform
  env: Record<string, string | undefined>
  isProgram(path: string): boolean
}

/**
 * The order is a ranking, and it outweighs the order of the folders: with PATH=/a:/b, /b/chromium
 * is found before /a/google-chrome.
 */
const LINUX_NAMES = [
  'chromium',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'chromium-browser',
]
const LINUX_PLACES = ['/opt/google/chrome/chrome', '/opt/microsoft/msedge/msedge', '/snap/bin/chromium']

const WINDOWS_NAMES = ['chrome.exe', 'msedge.exe']
const WINDOWS_PLACES = [
  ['Google', 'Chrome', 'Application', 'chrome.exe'],
  ['Chromium', 'Application', 'chrome.exe'],
  ['Microsoft', 'Edge', 'Application', 'msedge.exe'],
]

const thisComputer: BrowserPlaces = { platform: process.platform, env: process.env, isProgram }

/** `setting` is the path of a browser that the user named; without one, the variable ZMBX_BROWSER counts. */
export function findBrowser(setting?: string, places = thisComputer): string | null {
  return candidates(setting, places).find((path) => places.isProgram(path)) ?? null
}

export class BrowserMissingError extends Error {}

export function requireBrowser(setting?: string): string {
  const program = findBrowser(setting)
  if (program === null) throw new BrowserMissingError('No browser of the Chromium family was found on this computer.')
  return program
}

function candidates(setting: string | undefined, { platform, env }: BrowserPlaces): string[] {
  const { delimiter, join } = platform === 'win32' ? win32 : posix
  // Only undefined is dropped here. A choice that turns out to be no program isn't reported; the
  // search goes on with the next candidate.
  const chosen = [setting, env.ZMBX_BROWSER].filter((path) => path !== undefined)
  // Empty entries must go: joined with a name they would give a bare relative path, looked up in
  // the current folder.
  const folders = (env.PATH ?? env.Path ?? '').split(delimiter).filter(Boolean)
  const onPath = (names: string[]) => names.flatMap((name) => folders.map((folder) => join(folder, name)))
  if (platform !== 'win32') return [...chosen, ...onPath(LINUX_NAMES), ...LINUX_PLACES]
  // A variable that isn't set has to be left out, because join throws on undefined.
  const roots = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].filter((root) => root !== undefined)
  const places = WINDOWS_PLACES.flatMap((place) => roots.map((root) => join(root, ...place)))
  return [...chosen, ...onPath(WINDOWS_NAMES), ...places]
}

/**
 * A folder can pass the access check too, since there the execute bit means that it may be
 * entered; hence the second question. A missing path throws, and counts as no.
 */
function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
