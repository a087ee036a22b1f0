/**
 * Programs read and write the names of files in the user's language. Under one that isn't installed they take them for
 * ASCII: an umlaut then hangs the browser's pages or ends it, and a dialog answers with a file that doesn't exist.
 */
import { spawnSync } from 'node:child_process'
import { readFileSync, statSync } from 'node:fs'

/** Where most systems keep the languages that are installed, under their names. */
const LANGUAGES = '/usr/lib/locale/locale-archive'
/** With all languages of the world in it, asking is faster than reading. */
const READABLE_BYTES = 16 * 1024 * 1024

const known = new Map<string, Record<string, string>>()

/** To be laid over the environment of a program that meets the user's files. */
export function pathLanguage(): Record<string, string> {
  if (process.platform !== 'linux') return {}
  const { LC_ALL, LC_CTYPE, LANG } = process.env
  const language = LC_ALL || LC_CTYPE || LANG || 'C'
  const answer = known.get(language) ?? (readsAnyName(language) ? {} : { LC_ALL: 'C.UTF-8' })
  known.set(language, answer)
  return answer
}

function readsAnyName(language: string): boolean {
  if (language === 'C' || language === 'POSIX') return false
  return isInstalled(language) || asksForUtf8()
}

function isInstalled(language: string): boolean {
  const [, name] = /^(\w+)\.utf-?8$/i.exec(language) ?? []
  const size = statSync(LANGUAGES, { throwIfNoEntry: false })?.size ?? Infinity
  return name !== undefined && size < READABLE_BYTES && readFileSync(LANGUAGES).includes(`\0${name}.utf8\0`)
}

/** Starts a program, and holds everything up while it runs. */
function asksForUtf8(): boolean {
  const { status, stdout } = spawnSync('locale', ['charmap'], { encoding: 'utf8' })
  return status !== 0 || stdout.trim() === 'UTF-8'
}
