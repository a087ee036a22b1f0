/**
 * Programs read and write the names of files in the user's language. Under one that isn't installed they take them for
 * ASCII: an umlaut then hangs the browser's pages or ends it, and a dialog answers with a file that doesn't exist.
 */
import { spawnSync } from 'node:child_process'

const known = new Map<string, NodeJS.ProcessEnv>()

/** To be laid over the environment of a program that meets the user's files. */
export function pathLanguage(): NodeJS.ProcessEnv {
  if (process.platform !== 'linux') return {}
  const { LC_ALL, LC_CTYPE, LANG } = process.env
  const language = LC_ALL || LC_CTYPE || LANG || ''
  const answer = known.get(language) ?? lookUpLanguage()
  known.set(language, answer)
  return answer
}

/** Holds everything up for a moment, so it is done once. */
function lookUpLanguage(): NodeJS.ProcessEnv {
  const { status, stdout } = spawnSync('locale', ['charmap'], { encoding: 'utf8' })
  return status === 0 && stdout.trim() !== 'UTF-8' ? { LC_ALL: 'C.UTF-8' } : {}
}
