/** Commands of the emulated shell that do something else than their models, or lack what everybody uses. */
import { isUtf8 } from 'node:buffer'
import { posix } from 'node:path'
import type { ExecResult, ResolvedCommandContext } from 'just-bash'
import { isNeverPlain } from './readableText.ts'

type Run = (args: string[]) => Promise<ExecResult>
type Command = (args: string[], run: Run, context: ResolvedCommandContext) => Promise<ExecResult>

/** Letters that are written as bytes, such as the mark by which Excel knows a table's letters: each byte would become one. */
const LETTERS = /(?<!\\)(?:\\x[89a-f][\da-f]|\\0?[23][0-7]{2})+/gi

export async function runInDialect(name: string, args: string[], context: ResolvedCommandContext): Promise<ExecResult> {
  const run: Run = (translated) => context.origCommand!(translated)
  // What they make of a picture would be letters. `sed -i` gives the same bytes back.
  const isReader = name === 'awk' || (name === 'sed' && !args.some((arg) => /^-\w*i|^--in-place/.test(arg)))
  for (const document of isReader ? args.filter(isNeverPlain) : []) {
    // Else it's a value or a part of the program.
    if (!(await context.fs.exists(at(document, context)))) continue
    return refuse(`${name}: ${document} holds more than text, which is not supported here`)
  }
  const isPlain = (i: number) => (name === 'printf' ? i > 0 : name === 'echo' && !/^-n?e/.test(args[0]!))
  const lettered = args.map((arg, i) => (isPlain(i) ? arg : arg.replaceAll(LETTERS, lettersOf)))
  const lacked = LACKED[name]?.find(([form]) => lettered.some((arg, i) => !isPlain(i) && form.test(arg)))
  if (lacked) return refuse(`${name}: ${lacked[1]}`)
  return keepMark(await (COMMANDS[name]?.(lettered, run, context) ?? run(lettered)))
}

/** Joined with text, as in `(head -1 a; tail -n +2 a | sort)`, bytes would lose the mark at their beginning. */
function keepMark(result: ExecResult): ExecResult {
  if (!result.stdout.startsWith('\xEF\xBB\xBF')) return result
  const bytes = Buffer.from(result.stdout, 'latin1')
  return isUtf8(bytes) ? { ...result, stdout: bytes.toString(), stdoutKind: 'text', stdoutEncoding: undefined } : result
}

function lettersOf(escaped: string): string {
  const codes = escaped.split('\\').slice(1)
  const bytes = Buffer.from(codes.map((code) => (/^x/i.test(code) ? parseInt(code.slice(1), 16) : parseInt(code, 8))))
  return isUtf8(bytes) ? bytes.toString() : escaped
}

/** `s/old/`, of whatever sign. */
const SUBSTITUTE = String.raw`(?<![a-z\\])s(?<mark>[^\w\s])(?:\\.|(?!\k<mark>).)*\k<mark>`
const ADDRESS = String.raw`(?:\d+|\$|\/(?:\\.|[^/\\])+\/)`

/** What would be something else than it says, in one argument, and what to say of it. */
const LACKED: Record<string, [form: RegExp, reason: string][]> = {
  awk: [
    [/(?<![A-Z_])RS\s*=(?!\s*"?\\n)/, 'RS is not supported here: it reads lines'],
    [/%0\d+\.\d+[feg]/, 'a number with leading zeros and decimals is not supported here: use printf of the shell'],
    [
      /^(?=.*\blength\s*\(\s*([a-z_]\w*)\s*\)).*(?:\b\1\s*\[|\bin\s+\1\b|\bsplit\s*\([^()]*,\s*\1\b)/is,
      'the length of an array is not supported here: count in a loop',
    ],
  ],
  printf: [[/(?<!\\)\\(?:x[89a-f][\da-f]|[23][0-7]{2})/i, 'bytes that are no text are not supported here']],
  sed: [
    [
      new RegExp(String.raw`${SUBSTITUTE}(?:\\[^ULEul]|(?!\k<mark>)[^\\])*\\[ULEul]`, 's'),
      '\\U, \\L and \\u are not supported here: use toupper() of awk',
    ],
    [
      new RegExp(String.raw`${SUBSTITUTE}(?:\\.|(?!\k<mark>).)*\k<mark>[gipI\d]*(?:\dg|g\d|w)`, 's'),
      's///2g and s///w are not supported here',
    ],
    [new RegExp(String.raw`^\s*${ADDRESS},\s*${ADDRESS}\s*c`, 'm'), 'c is supported for one line only: use d and i'],
    [/^\$\s*a\\$/, '$a\\ is not supported here: use echo >> FILE'],
  ],
  stat: [[/%[dfhimotTwWxXzZ]/, 'of the formats only %a %A %F %n %s %u %U %g %G %y %Y are supported here']],
  touch: [[/^-\w*t/, '-t is not supported here: use -d']],
}

const COMMANDS: Record<string, Command> = {
  async cp(args, run, context) {
    const result = await run(
      args.map((arg) => (/^-\w*[af]/.test(arg) ? `-p${arg.replace('a', 'r').replaceAll(/[-f]/g, '')}` : arg)),
    )
    const [to, ...from] = args.filter((arg) => !arg.startsWith('-')).toReversed()
    if (to && args.some((arg) => /^-\w*[ap]/.test(arg))) {
      for (const file of from) {
        const inside = posix.join(to, posix.basename(file))
        await keepTimes(file, (await context.fs.exists(at(inside, context))) ? inside : to, context)
      }
    }
    return result
  },

  /** `-I{}` and `-n1` in one word; with `-I` a line is one argument. */
  async xargs(args, run, { stdin }) {
    // What follows the command's name belongs to it: `grep -ni`.
    const command = args.findIndex((arg, i) => !arg.startsWith('-') && !/^-[IndPL]$/.test(args[i - 1] ?? ''))
    const end = command === -1 ? args.length : command
    const own = args.slice(0, end).flatMap((arg) => /^(-[IndP])(.+)$/.exec(arg)?.slice(1) ?? arg)
    if (!own.some((arg) => /^-(\w*0$|d|-null|-delimiter)/.test(arg))) {
      if (own.includes('-I')) own.push('-d', '\n')
      else if (/["'\\]/.test(String(stdin)))
        return refuse("xargs: quotation marks are not supported here: use -d '\\n'")
    }
    return run([...own, ...args.slice(end)])
  },

  /** The emulator would take `-c +4` for the last four bytes. */
  async tail(args, run) {
    const fromStart = args.some(
      (arg, i) => /^(-c|--bytes=)\+/.test(arg) || (/^(-c|--bytes)$/.test(args[i - 1] ?? '') && arg.startsWith('+')),
    )
    return fromStart ? refuse('tail: -c +N is not supported here') : run(args)
  },

  date: withTimeOf,
  touch: withTimeOf,

  /** The emulator would give the columns in the order of their numbers here. */
  cut: (args, run) =>
    run(
      args.map((arg) =>
        arg.replace(/^(-[bcf])?([\d-]+(?:,[\d-]+)+)$/, (_all, option = '', list: string) => {
          const sorted = list.split(',').sort((one, other) => parseInt(one) - parseInt(other))
          return option + sorted.join(',')
        }),
      ),
    ),

  async stat(args, run, context) {
    const format = args.findIndex((arg) => /%[ayY]/.test(arg))
    if (format === -1) return run(args)
    const all = { stdout: '', stderr: '', exitCode: 0 }
    for (const file of args.slice(format + 1)) {
      const found = await context.fs.stat(at(file, context)).catch(() => undefined)
      const time = found?.mtime ?? new Date(0)
      const filled = args[format]!.replaceAll('%Y', String(Math.floor(time.getTime() / 1000)))
        .replaceAll('%y', time.toISOString().replace(/T(.*)Z/, ' $1000000 +0000'))
        .replaceAll('%a', ((found?.mode ?? 0) & 0o7777).toString(8))
      const { stdout, stderr, exitCode } = await run([...args.slice(0, format), filled, file])
      all.stdout += stdout
      all.stderr += stderr
      all.exitCode ||= exitCode
    }
    return all
  },

  async grep(args, run, context) {
    const words = args.flatMap((arg, i) => (arg.startsWith('-') || /^-\w*[ABCefm]$/.test(args[i - 1] ?? '') ? [] : i))
    const places = words.slice(args.some((arg) => /^-\w*[ef]|^--(regexp|file)=/.test(arg)) ? 0 : 1)
    const given = args.map((arg, i) => (places.includes(i) ? asOneName(arg) : arg.replaceAll(/\\[<>]/g, '\\b')))
    if (!args.some((arg) => /^-\w*[rR]|^--recursive$/.test(arg))) return run(given)
    // Without a folder the emulator finds nothing, and never what is hidden, such as `.env`.
    const hidden: string[] = []
    for (const place of places.length > 0 ? places.map((i) => args[i]!) : ['.']) {
      const names = await context.fs.readdir(at(place, context)).catch(() => [])
      hidden.push(...names.filter((name) => /^\.(?!git$)/.test(name)).map((name) => posix.join(place, name)))
    }
    return run([...given, ...(places.length > 0 ? [] : ['.']), ...hidden.map(asOneName)])
  },

  async find(args, run) {
    const translated: string[] = []
    for (let i = 0; i < args.length; i += 1) {
      const end = args.findIndex((arg, last) => last > i && (arg === ';' || arg === '+'))
      if (args[i] === '-exec' && end !== -1) {
        const closing = args.indexOf(')', end)
        if (closing !== -1 && !isAlternative(args[closing + 1])) {
          return refuse('find: what follows -exec in brackets is not supported here: use a loop')
        }
        const next = args.findIndex((arg, place) => place > end && (arg === ')' || isAlternative(arg)))
        const last = next === -1 ? args.length : next
        const isNot = /^(!|-not)$/.test(translated.at(-1) ?? '')
        if (isNot) translated.pop()
        translated.push('-exec', ...execution(args.slice(i + 1, end), args[end]!, args.slice(end + 1, last), isNot))
        i = last - 1
      } else if (args[i] === '-size') translated.push(...sizeInBytes(args[(i += 1)] ?? ''))
      else if (/^-i?regex$/.test(args[i - 1] ?? '')) translated.push(args[i]!.replaceAll(/\\?[()|]/g, turnEscape))
      else translated.push(args[i]!)
    }
    return run(translated)
  },

  async awk(args, run) {
    const i = args.findIndex((arg, place) => !arg.startsWith('-') && !/^-[Fv]$/.test(args[place - 1] ?? ''))
    if (i === -1) return run(args)
    // As AWK_SEPARATOR.
    const options = args.slice(0, i).map((arg) => arg.replace(/^(-F)?([.|+*?$(){}])$/, '$1[$2]'))
    const given = options.join('\n').matchAll(/^(?:-v\n?)(O?[FR]S)=(.*)$/gm)
    const begin = [...given].map(([, name, value]) => `${name}="${value!.replaceAll('"', '\\"')}";`).join('')
    const program = args[i]!.replaceAll(AWK_LENGTH, (found) => (found === 'length' ? 'length($0)' : found))
    const whole = (begin ? `BEGIN{${begin}} ${program}` : program)
      .replaceAll(AWK_OUTPUT, '$1 ($2)')
      .replaceAll(AWK_SEPARATOR, 'FS="[$1]"')
      .replaceAll(AWK_FIELD_CHANGE, '($2 ~ $1 ? $& : 0)')
    return run([...options, whole, ...args.slice(i + 1)])
  },

  async sed(args, run, context) {
    for (const [i, script] of args.entries()) {
      for (const [, from, to] of script.matchAll(SED_RANGE)) {
        const options = args.filter((arg) => /^-[Er]$/.test(arg))
        const files = args.slice(i + 1).filter((arg) => !arg.startsWith('-'))
        const { stdout } = await run([...options, '-n', `${from}{${to}p}`, ...files])
        if (stdout) return refuse(`sed: a range whose first line matches ${to}, too, is not supported here: use awk`)
      }
    }
    const suffix = args.map((arg) => /^(?:-i|--in-place=)(.+)/.exec(arg)?.[1]).find(Boolean)
    for (const file of suffix ? args.map((arg) => at(arg, context)) : []) {
      if (await context.fs.exists(file)) await context.fs.cp(file, file + suffix)
    }
    return run(
      args.map((arg) =>
        /^(-i|--in-place=)/.test(arg)
          ? '-i'
          : arg
              .replaceAll(SED_TEXT, '$1 ')
              .replaceAll(/\\[<>]/g, '\\b')
              .replaceAll(/\\x2([27])/g, (_all, code) => (code === '2' ? '"' : "'"))
              .replaceAll(SED_REPLACEMENT, keepBackslashes),
      ),
    )
  },
}

/** One sign that the emulator would take for an expression: `.` for any letter. */
const AWK_SEPARATOR = /\bFS\s*=\s*"([.|+*?$(){}])"/g
/** Where nothing is found, the emulator would write the line anew all the same, with other separators. */
const AWK_FIELD_CHANGE = /\bg?sub\((\/(?:\\.|[^/\\])+\/),\s*(?:"(?:\\.|[^"\\])*"|[^",()]+),\s*(\$\w+)\)/g
/** Also texts and expressions, which may hold the word. */
const AWK_LENGTH = /"(?:\\.|[^"\\])*"|(?<=(?:^|[({,;!~&|])\s*)\/(?:\\.|[^/\\\n])+\/|\blength\b(?!\s*\()/gm
/** A name that is put together, of which the emulator takes the first part only: `print > $1 ".txt"`. */
const AWK_OUTPUT =
  /(\bprintf?\b(?:"(?:\\.|[^"\\])*"|\((?:[^()]|\([^()]*\))*\)|[^"();}\n>|])*>>?)\s*((?:"(?:\\.|[^"\\])*"|[^";}\n|])+)/g
/** Text in the line of `a\`, `i\` or `c\`, which the emulator would write with the backslash. */
const SED_TEXT = new RegExp(String.raw`^((?:${ADDRESS},?)*!?\s*[aic])\\(?=[^\s\\])`, 'gm')
/** The emulator would end it at its first line already. */
const SED_RANGE = /(\/(?:\\.|[^/\\])+\/),\s*(\/(?:\\.|[^/\\])+\/)/g
/** What comes before the new text, and this. */
const SED_REPLACEMENT = new RegExp(String.raw`(${SUBSTITUTE})((?:\\.|(?!\k<mark>).)*)(?=\k<mark>)`, 'g')
/** The emulator would make `C:Users` of `C:\\Users`. */
const keepBackslashes = (_all: string, before: string, _mark: string, text: string) =>
  before + text.replaceAll(/\\./gs, (pair) => (pair === '\\\\' ? pair + pair : pair))

const at = (path: string, { fs, cwd }: ResolvedCommandContext) => fs.resolvePath(cwd, path)
const refuse = (reason: string) => ({ stdout: '', stderr: `${reason}\n`, exitCode: 2 })

/** `-r FILE`: the emulator would take the present time. */
async function withTimeOf(args: string[], run: Run, context: ResolvedCommandContext): Promise<ExecResult> {
  const words = args.flatMap((arg) => /^(--reference)=(.*)/s.exec(arg)?.slice(1) ?? arg)
  const i = words.findIndex((arg) => arg === '-r' || arg === '--reference')
  if (i === -1) return run(args)
  const { mtime } = await context.fs.stat(at(words[i + 1] ?? '', context))
  return run(words.toSpliced(i, 2, '-d', mtime.toISOString()))
}

/** The emulator's `grep` takes the names of files for patterns: of `list[1].txt` it would find nothing. */
const asOneName = (path: string) => path.replaceAll(/[*?[](?=[^/]*$)/g, '[$&]')

/** `\(a\|b\)` has its signs the other way round than the emulator's expressions. */
const turnEscape = (sign: string) => (sign.length === 2 ? sign[1]! : `\\${sign}`)

/** Whether nothing that `find` does next depends on what stands before. */
const isAlternative = (arg?: string) => arg === undefined || arg === '-o' || arg === '-or'

/**
 * What follows `-exec grep -q word {} \;` is done only where that went well; the emulator would delete every file. And of
 * `{}` within a word it would move each to the same `{}.bak`.
 */
function execution(command: string[], end: string, rest: string[], isNot: boolean): string[] {
  if (rest.length === 0 && !command.some((arg) => arg !== '{}' && arg.includes('{}'))) return [...command, end]
  const quoted = (arg: string) => `'${arg.replaceAll("'", `'\\''`)}'`
  const words = command.map((arg) => quoted(arg).replaceAll('{}', `'"$1"'`)).join(' ')
  const then = `find "$1" -maxdepth 0 ${rest.map(quoted).join(' ')}`
  return ['sh', '-c', rest.length === 0 ? words : `if ${isNot ? '! ' : ''}${words}; then ${then}; fi`, '_', '{}', ';']
}

const UNITS: Record<string, number> = { c: 1, w: 2, k: 1024, M: 1024 ** 2, G: 1024 ** 3 }

/** `find` rounds a size up to whole units before it compares: `-1k` are empty files only. */
function sizeInBytes(size: string): string[] {
  const [, sign, count, unit] = /^([+-]?)(\d+)([bcwkMG]?)$/.exec(size) ?? []
  if (!count) return ['-size', size]
  const bytes = Number(count) * (UNITS[unit!] ?? 512)
  const more = ['-size', `+${bytes}c`]
  const less = ['-size', `-${Math.max(0, bytes - (UNITS[unit!] ?? 512) + 1)}c`]
  return sign === '+' ? more : sign === '-' ? less : ['(', '!', ...more, '!', ...less, ')']
}

async function keepTimes(from: string, to: string, context: ResolvedCommandContext): Promise<void> {
  const { fs } = context
  const former = await fs.stat(at(from, context)).catch(() => undefined)
  if (!former || !(await fs.exists(at(to, context)))) return
  for (const name of former.isDirectory ? await fs.readdir(at(from, context)) : []) {
    await keepTimes(posix.join(from, name), posix.join(to, name), context)
  }
  const time = new Date(former.mtime.getTime())
  await fs.utimes(at(to, context), time, time)
}
