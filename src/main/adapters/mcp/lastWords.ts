/**
 * What a server's program writes beside its messages: why it has ended, and what is being fetched for it. Programs tell the
 * reason at very different places: node before its stack, Python after it, package managers between advice and addresses.
 */
import { stripVTControlCharacters } from 'node:util'

const SHOWN_LINES = 3

/** Stacks, versions, lone brackets, and where a longer log lies. */
const SAYS_NOTHING = [
  /^at .+/,
  /^File ".+", line \d+/,
  /^node:internal\/|^Node\.js v\d|^throw \w+;$/,
  /^[\W\d_]*$/,
  /^\w+: (?:'.*'|\[\]|-?\d+),?$/,
  /^(?:404 )?(?:Note that you can also install|tarball, folder|A complete log of this run|If you are behind a proxy)/,
  /^(?:code|syscall|errno|path) \S+$/,
  /^npm (?:warn|notice)/i,
  /^(?:Downloading|Downloaded|Building|Built|Installed|Resolved|Prepared) /,
]
/** `AttributeError: …`, `error: …`, `[ERROR] …`, `404 Not Found`, `Because the current Python version (3.11.7) does not satisfy …` */
const REASON = /^(?:\[?\w*(?:error|exception)\b\]?[:\s]|404 not found|because the current python version)/i
const PYTHON = /^(?:[+|\s]*)?Traceback \(most recent call last\)/m

/** At most three lines; nothing for a program that was silent. */
export function reasonIn(output: string): string {
  const plain = stripVTControlCharacters(output)
  const lines = plain
    .split(/\r?\n/)
    .map((line) => line.replace(/^npm (?:error|ERR!|warn EBADENGINE) ?|^\W+(?=Because )/i, '').trim())
    .filter((line) => isReason(line) || !SAYS_NOTHING.some((nothing) => nothing.test(line)))
  const start = PYTHON.test(plain) ? lines.findLastIndex(isReason) : lines.findIndex(isReason)
  return (start < 0 ? lines.slice(-SHOWN_LINES) : lines.slice(start, start + SHOWN_LINES)).join('\n')
}

function isReason(line: string): boolean {
  return REASON.test(line)
}

/** Follows what uv fetches and builds. Gives its newest piece, or nothing once all of it is there. */
export function createFetchWatch(onChange: (fetching: string | undefined) => void) {
  const open = new Map<string, string>()
  let rest = ''
  return (text: string) => {
    const lines = (rest + stripVTControlCharacters(text)).split(/\r?\n/)
    rest = lines.pop()!
    for (const line of lines) {
      const [, begun, ended, name = '', size = ''] =
        /^ *(?:(Downloading|Building)|(Downloaded|Built)) ([^\s=]+)(?:.*?(\([\d.]+ ?\w+\)))?/.exec(line) ?? []
      if (begun) open.set(name, [name, size].filter(Boolean).join(' '))
      else if (!ended || !open.delete(name)) continue
      onChange([...open.values()].at(-1))
    }
  }
}
