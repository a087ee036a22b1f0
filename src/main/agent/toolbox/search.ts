/**
 * Searches a folder of any size. It reads file after file without a pause, so it belongs on a thread of its own, where
 * also an expression that never ends holds up nobody. Links that lead out of the folder aren't followed.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { createContext, Script } from 'node:vm'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { globToRegExp } from './globs.ts'
import { kindInside, linesOf, type FilePlace } from './largeText.ts'

export interface TextSearch extends FilePlace {
  pattern: string
  literal?: boolean
  ignoreCase?: boolean
  /** On paths relative to the searched folder. */
  glob?: string
  limit: number
}

export interface FileSearch extends FilePlace {
  pattern: string
  ignore: string[]
  limit: number
}

export interface FoundText {
  /** "path:line:text", with paths relative to the root. */
  lines: string[]
  truncated: boolean
}

/** Minified files have lines that would fill a model's context. */
const LONGEST_LINE = 1000
/** Folders full of what others wrote. They come last, so that their matches don't take the place of the project's own. */
const FOREIGN = new Set(['node_modules', '.git', '.venv'])
const FILE_TAKES_MS = 5000

/** `onPiece` is called again and again. */
export function searchText(search: TextSearch, onPiece: () => void): FoundText {
  const { root, path, literal, ignoreCase, limit } = search
  const source = literal ? search.pattern.replace(/[.*+?^${}()|[\]\\]/g, '\\$&') : search.pattern
  const matchesOf = createMatcher(new RegExp(source, ignoreCase ? 'i' : ''))
  const glob = search.glob === undefined ? undefined : globToRegExp(search.glob)
  const lines: string[] = []
  for (const file of filesBelow(root, path)) {
    if (glob && !glob.test(below(path, file))) continue
    let before = 0
    for (const content of readableLines(join(root, file))) {
      onPiece()
      for (const index of matchesOf(content, limit - lines.length + 1)) {
        if (lines.length >= limit) return { lines, truncated: true }
        const line = content[index]!
        const shown = line.length > LONGEST_LINE ? `${line.slice(0, LONGEST_LINE)}…` : line
        lines.push(`${file}:${before + index + 1}:${shown}`)
      }
      before += content.length
    }
  }
  return { lines, truncated: false }
}

/** Some expressions try every way to match, which may take longer than anybody lives. Only a script can be ended then. */
function createMatcher(expression: RegExp): (lines: string[], most: number) => number[] {
  const place = { expression, lines: [] as string[], most: 0 }
  const context = createContext(place)
  const script = new Script(`{
    const found = []
    for (let at = 0; at < lines.length && found.length < most; at += 1) if (expression.test(lines[at])) found.push(at)
    found
  }`)
  return (lines, most) => {
    Object.assign(place, { lines, most })
    try {
      return script.runInContext(context, { timeout: FILE_TAKES_MS })
    } catch (error) {
      if (!isRecord(error) || error.code !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw error
      throw new Error('This expression takes too long to match. Try a simpler one.', { cause: error })
    }
  }
}

/** Gives paths relative to the root. */
export function findFiles({ root, path, pattern, ignore, limit }: FileSearch, onEntry: () => void): string[] {
  const wanted = globToRegExp(pattern)
  const ignored = ignore.map(globToRegExp)
  const found: string[] = []
  for (const entry of entriesBelow(root, path, (folder) =>
    ignored.some((glob) => glob.test(`${below(path, folder)}/`)),
  )) {
    onEntry()
    const name = below(path, entry)
    if (!wanted.test(name) || ignored.some((glob) => glob.test(name))) continue
    found.push(entry)
    if (found.length >= limit) break
  }
  return found
}

function* filesBelow(root: string, path: string): Generator<string> {
  const kind = kindInside({ root, path })
  if (kind?.isFile()) yield path
  if (kind?.isDirectory()) yield* walk(root, path, { folders: false, skip: () => false })
}

function* entriesBelow(root: string, path: string, skip: (folder: string) => boolean): Generator<string> {
  if (kindInside({ root, path })?.isDirectory()) yield* walk(root, path, { folders: true, skip })
}

interface Walk {
  /** Gives folders, too. */
  folders: boolean
  skip(folder: string): boolean
}

function* walk(root: string, start: string, { folders, skip }: Walk): Generator<string> {
  const left = [start]
  for (let folder = left.pop(); folder !== undefined; folder = left.pop()) {
    const inner: string[] = []
    for (const entry of readFolder(join(root, folder))) {
      const path = folder ? `${folder}/${entry.name}` : entry.name
      if (entry.isDirectory()) {
        if (skip(path)) continue
        if (folders) yield path
        if (FOREIGN.has(entry.name)) left.unshift(path)
        else inner.push(path)
      } else if (entry.isFile() || (entry.isSymbolicLink() && kindInside({ root, path })?.isFile())) yield path
    }
    left.push(...inner.reverse())
  }
}

function readFolder(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

/** None for what can't be read. */
function* readableLines(file: string): Generator<string[]> {
  try {
    // The end of a line on Windows is none of its letters: `;$` would find nothing there.
    for (const lines of linesOf(file)) yield lines.map((line) => (line.endsWith('\r') ? line.slice(0, -1) : line))
  } catch {
    // Others may hold it.
  }
}

function below(folder: string, path: string): string {
  return folder ? path.slice(folder.length + 1) : path
}
