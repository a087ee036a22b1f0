/**
 * On Linux the browser has a head start: headStart.sh starts it together with this process, by the command that was noted
 * here the last time. One that should have been started otherwise by now, in other colours for instance, makes room for a
 * new one.
 */
import { closeSync, constants, mkdirSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { Socket } from 'node:net'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { setTimeout as delay } from 'node:timers/promises'
import { settlesWithin } from '../../common/lib/settlesWithin.ts'
import { tryTo } from '../../common/lib/tryTo.ts'
import { isSnap, keepOutput, type BrowserCommand, type BrowserExit, type BrowserProcess } from './launchBrowser.ts'

/** The pipes' files, and the descriptors under which this process has them open after a head start. */
const PIPES = { to: 5, from: 6, errors: 7 }

/** For a browser that is on its way out. */
const LONGEST_END_MS = 5000
const LOOK_AGAIN_MS = 20

/** The browser that already runs in this profile; without one the profile is free. */
export async function takeHeadStart(
  profileFolder: string,
  command: BrowserCommand,
): Promise<BrowserProcess | undefined> {
  if (process.platform !== 'linux') return undefined
  const folder = join(profileFolder, 'headStart')
  const noted = tryTo(() => readFileSync(join(folder, 'command'), 'utf8'))
  const wanted = writeAsNote(command)
  if (process.env.ZMBX_HEAD_START === undefined) await awaitEarlierBrowser(folder)
  else {
    // Other programs that this process starts have none.
    delete process.env.ZMBX_HEAD_START
    const to = new Socket({ fd: PIPES.to, readable: false, writable: true })
    const from = new Socket({ fd: PIPES.from, readable: true, writable: false })
    const kill = () => killNoted(folder)
    const exited = readExit(new Socket({ fd: PIPES.errors, readable: true, writable: false }), kill)
    if (noted === wanted) return { to, from, exited, kill }
    // It ends with its pipe, unless it hangs.
    to.destroy()
    if (!(await settlesWithin(exited, LONGEST_END_MS))) kill()
  }
  if (noted !== wanted) note(folder, wanted)
  return undefined
}

/** For a start that ends with a message instead: its browser would show an empty window, and keep the next start's away. */
export function dropHeadStart() {
  if (process.env.ZMBX_HEAD_START === undefined) return
  delete process.env.ZMBX_HEAD_START
  closeSync(PIPES.to)
}

/**
 * Variables and, after an empty line, the program and its arguments. Nothing where one of them has several lines, nor for a
 * browser in a snap, whose profile lies elsewhere.
 */
function writeAsNote({ program, switches, variables }: BrowserCommand): string | undefined {
  if (isSnap(program)) return undefined
  const lines = [...Object.entries(variables).map(([name, value]) => `${name}=${value}`), '', program, ...switches]
  return lines.some((line) => line.includes('\n')) ? undefined : `${lines.join('\n')}\n`
}

/** Without a note the next start takes a moment longer, which is no reason to fail. */
function note(folder: string, text: string | undefined) {
  try {
    rmSync(join(folder, 'command'), { force: true })
    if (text === undefined) return
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    writeFileSync(join(folder, 'command'), text, { mode: 0o600 })
  } catch {}
}

/** The script has noted the browser's process, and takes the note away when that ends. An empty one is no process 0. */
function killNoted(folder: string) {
  try {
    process.kill(Number.parseInt(readFileSync(join(folder, 'process'), 'utf8')), 'SIGKILL')
  } catch {}
}

/** The script's last line there tells how the browser ended. */
function readExit(errors: Readable, kill: () => void): Promise<BrowserExit> {
  const output = keepOutput(errors, kill)
  return new Promise((resolve) => {
    const read = () => {
      const [line, code] = /(?:^|\n)ended with (\d+)\n$/.exec(output()) ?? []
      if (line !== undefined) resolve({ code: Number(code), output: output().slice(0, -line.length) })
    }
    errors.on('data', read).on('error', () => {})
    errors.on('close', () => resolve({ code: 128, output: output() }))
  })
}

/**
 * Two starts within a moment: the other one had the head start, this one is the application. A browser of ours would only
 * hand its window over to that browser, which ends.
 */
async function awaitEarlierBrowser(folder: string) {
  const deadline = Date.now() + LONGEST_END_MS
  while (isHeld(join(folder, 'to')) && Date.now() < deadline) {
    // A start that was killed early has left the script waiting for a reader. With one it goes on, and ends.
    for (const name of ['from', 'errors']) opens(join(folder, name), constants.O_RDONLY)
    await delay(LOOK_AGAIN_MS)
  }
  for (const name of Object.keys(PIPES)) rmSync(join(folder, name), { force: true })
}

/** Whether somebody reads from this pipe. */
function isHeld(pipe: string): boolean {
  return opens(pipe, constants.O_WRONLY)
}

function opens(pipe: string, access: number): boolean {
  try {
    closeSync(openSync(pipe, access | constants.O_NONBLOCK))
    return true
  } catch {
    return false
  }
}
