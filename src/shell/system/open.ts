/** Hands files, folders and addresses to the programs that the user has for them. */
import { stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { dragFile } from '../x11/dragFile.ts'
import { MISSING, runPowerShell, runTool, type RunTool } from './runTool.ts'

interface Opener {
  /** Opens an address in the user's browser. */
  openExternal(url: string): void
  /** Answers the failure's text, empty when the file opened. */
  openFileWithSystem(path: string): Promise<string>
  openDirectory(path: string): Promise<void>
  /** Shows the file selected in its folder. */
  revealFileInFolder(path: string): void
}

/** Its name on the message bus, its object and its interface. */
const FILE_MANAGER = ['org.freedesktop.FileManager1', '/org/freedesktop/FileManager1', 'org.freedesktop.FileManager1']
/** What xdg-open answers then. Its words are a list of all the browsers that it looked for. */
const NOTHING_FITS = 3
/** The opener itself may stay as long as the program that it started. */
const OPENED_AFTER_MS = 3000

/** Windows' own way to open a thing, whatever letters its name has. Its failures are in the user's language. */
const OPEN_ON_WINDOWS = `
try { [void][Diagnostics.Process]::Start($data.place) }
catch { [Console]::Error.Write($_.Exception.GetBaseException().Message); exit 1 }`

export function createOpener(platform: NodeJS.Platform, run: RunTool): Opener {
  const open = (place: string) =>
    platform === 'win32' ? runPowerShell(run, OPEN_ON_WINDOWS, { place }) : run('xdg-open', [place])

  async function openFileWithSystem(path: string): Promise<string> {
    const result = await Promise.race([open(path), delay(OPENED_AFTER_MS, undefined, { ref: false })])
    if (!result || result.code === 0) return ''
    if (result.code === MISSING) return 'This desktop has no program that opens files (xdg-open).'
    return (result.code !== NOTHING_FITS && result.stderr.trim()) || `No program could open ${path}`
  }

  async function reveal(path: string) {
    // Outside quotes the explorer takes a comma for the path's end. It answers 1 also when it worked.
    if (platform === 'win32') {
      return run('explorer.exe', ['/select,', `"${path.replaceAll('"', '')}"`], { opensWindow: true })
    }
    const place = pathToFileURL(path).href
    const { code } = await run('busctl', ['--user', 'call', ...FILE_MANAGER, 'ShowItems', 'ass', '1', place, ''])
    // Not every desktop has a file manager that selects.
    return code === 0 ? undefined : open(dirname(path))
  }

  return {
    openExternal: (url) => void open(url),
    openFileWithSystem,
    async openDirectory(path) {
      if (!(await stat(path)).isDirectory()) throw new Error(`Not a folder: ${path}`)
      const failure = await openFileWithSystem(path)
      if (failure) throw new Error(failure)
    },
    revealFileInFolder: (path) => void reveal(path),
  }
}

export const { openExternal, openFileWithSystem, openDirectory, revealFileInFolder } = createOpener(
  process.platform,
  runTool,
)

/** Elsewhere the page's own drag has to do. */
export function canDragFiles(): boolean {
  return process.platform === 'linux' && Boolean(process.env.DISPLAY)
}

/**
 * To be called while the user holds the mouse button. Settles when the file was dropped or let go. `icon` is the picture of a
 * file that is none.
 */
export async function startFileDrag(path: string, icon: string): Promise<void> {
  if (!canDragFiles()) {
    throw new Error('Files can only be dragged out on an X11 desktop.')
  }
  await dragFile(path, icon)
}
