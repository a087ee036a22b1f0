/**
 * The main process's one log. A line goes to the console, to the window's debug stream and, when its caller asks for
 * it, to the day's log file. Until a window listens every line is written to the file, so a start-up that hangs or
 * crashes leaves a trace. The log starts without a folder: lines wait in memory until `writeTo` names one, so that
 * merely importing the logger (as every test does) writes nothing to the disk.
 */
import { appendFileSync, existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { LogLine } from '../../common/types/rows/window.ts'
import type { ShellWindow } from '../../shell/types.ts'
import { typedSend } from '../kernel/wire/ipc.ts'
import { redact } from './redact.ts'

type LogPage = Pick<ShellWindow, 'push'>

interface LogEffects {
  now(): Date
  console: Pick<Console, LogLine['level']>
}

const MAX_LOG_BYTES = 100 * 1024 * 1024
const LOG_FILE = /^zmb-\d{4}-\d{2}-\d{2}\.log$/

export class AppLogger {
  /** The log folder, for messages that tell the user where to look. */
  pathToLogFiles = ''
  #fallbackFolder = ''
  #page: LogPage | undefined
  #unwritten: string[] = []
  #unseen: LogLine[] = []
  readonly #effects: LogEffects

  constructor(effects: LogEffects) {
    this.#effects = effects
  }

  /* Handed on alone by many, so each knows its log. */

  info = (message: string, source: string, alsoLogToFile = false): void =>
    this.#log('info', message, source, alsoLogToFile)

  warn = (message: string, source: string, alsoLogToFile = false): void =>
    this.#log('warn', message, source, alsoLogToFile)

  error = (message: string, source: string, alsoLogToFile = false): void =>
    this.#log('error', message, source, alsoLogToFile)

  /** Names the log folder, and the one that takes its place while it can't be written. */
  writeTo(folder: string, fallbackFolder: string) {
    this.pathToLogFiles = folder
    this.#fallbackFolder = fallbackFolder
    for (const line of this.#unwritten.splice(0)) this.#write(line)
  }

  /** From now on the window's page gets every line, and at once those it missed. */
  onWebcontentReady(page: LogPage) {
    this.#page = page
    for (const entry of this.#unseen.splice(0)) this.#push(page, entry)
  }

  /** Writes to the file only: no console, no window. */
  logMessageToFile(message: string, source: string) {
    const line = `${localTime(this.#effects.now())}|${source}|${redact(message)}\r\n`
    if (this.pathToLogFiles) this.#write(line)
    else this.#unwritten.push(line)
  }

  /** Today's file name without its ending. The day is UTC's, so all files of one day sort and pair across zones. */
  getDebugFileName(): string {
    return `zmb-${this.#effects.now().toISOString().slice(0, 10)}`
  }

  #log(level: LogLine['level'], text: string, source: string, alsoLogToFile: boolean) {
    const entry = { level, source, message: redact(text) }
    if (alsoLogToFile || !this.#page) this.logMessageToFile(entry.message, source)
    this.#effects.console[level](`[${source}]: ${entry.message}`)
    if (this.#page) this.#push(this.#page, entry)
    else this.#unseen.push(entry)
  }

  #push(page: LogPage, entry: LogLine) {
    try {
      typedSend(page, 'debugLog', entry)
    } catch {
      this.#effects.console.error('Could not send debug log to renderer process')
    }
  }

  /** A line that neither folder takes is lost: logging must never stop the application. */
  #write(line: string) {
    const fileName = `${this.getDebugFileName()}.log`
    const isNewFile = !existsSync(join(this.pathToLogFiles, fileName))
    if (append(this.pathToLogFiles, fileName, line)) {
      if (isNewFile) this.#enforceSizeLimit()
    } else if (this.#fallbackFolder !== this.pathToLogFiles) {
      append(this.#fallbackFolder, fileName, line)
    }
  }

  #enforceSizeLimit() {
    try {
      const files = readdirSync(this.pathToLogFiles)
        .filter((name) => LOG_FILE.test(name))
        .sort()
        .map((name) => join(this.pathToLogFiles, name))
        .map((path) => ({ path, size: statSync(path).size }))
      let total = files.reduce((sum, file) => sum + file.size, 0)
      for (const file of files.slice(0, -1)) {
        if (total <= MAX_LOG_BYTES) return
        rmSync(file.path)
        total -= file.size
      }
    } catch (error) {
      this.#effects.console.error(`Could not enforce log size limit: ${error}`)
    }
  }
}

function localTime(date: Date): string {
  return [date.getHours(), date.getMinutes(), date.getSeconds()].map((part) => String(part).padStart(2, '0')).join(':')
}

function append(folder: string, fileName: string, line: string): boolean {
  try {
    mkdirSync(folder, { recursive: true })
    appendFileSync(join(folder, fileName), line)
    return true
  } catch {
    return false
  }
}

export const appLoggerInstance = new AppLogger({ now: () => new Date(), console })
