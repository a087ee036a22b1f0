/** Commands of the emulated shell that do something else than their models, or lack what everybody uses. */
import { isUtf8 } from 'node:buffer'
import { randomUUID } from 'node:crypto'
import { posix } from 'node:path'
import type { ExecResult, ResolvedCommandContext } from 'just-bash'
import { at, refuse, type Command, type Run } from './emulatedCommand.ts'
import { find } from './findCommand.ts'
import { whatIsLacking } from './lackingForms.ts'
import { isNeverPlain } from './readableText.ts'
import { awk, grep, sed } from './textCommands.ts'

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
  const lacking = whatIsLacking(
    name,
    lettered.filter((_, i) => !isPlain(i)),
  )
  if (lacking) return refuse(`${name}: ${lacking}`)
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

const COMMANDS: Record<string, Command> = {
  awk,
  find,
  grep,
  sed,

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

  /** The emulator's `sort` puts lines as a dictionary does, and its `comm` would miss what both lists have. */
  async comm(args, run, context) {
    const { fs, stdin } = context
    const copies = `/tmp/${randomUUID()}`
    await fs.mkdir(copies)
    const ordered = args.map(async (arg, i) => {
      if (/^-./.test(arg)) return arg
      const isInput = arg === '-'
      if (!isInput && !(await fs.exists(at(arg, context)))) return arg
      const text = isInput ? Buffer.from(String(stdin), 'latin1').toString() : await fs.readFile(at(arg, context))
      await fs.writeFile(`${copies}/${i}`, text.replace(/\n$/, '').split('\n').sort().join('\n'))
      return `${copies}/${i}`
    })
    return run(await Promise.all(ordered)).finally(() => fs.rm(copies, { recursive: true }))
  },

  /** The emulator would take `-c +4` for the last four bytes. */
  async tail(args, run) {
    const fromStart = args.some(
      (arg, i) => /^(-c|--bytes=)\+/.test(arg) || (/^(-c|--bytes)$/.test(args[i - 1] ?? '') && arg.startsWith('+')),
    )
    return fromStart ? refuse('tail: -c +N is not supported here') : run(args)
  },

  /** The emulator would take `\0` for the number. */
  tr: (args, run) =>
    run(
      args.map((arg) =>
        arg.replaceAll(/\\(?:([0-7]{1,3})|.)/gs, (pair, code?: string) =>
          code === undefined ? pair : String.fromCharCode(parseInt(code, 8)),
        ),
      ),
    ),

  date: withTimeOf,
  touch: withTimeOf,

  /** The emulator would give the columns in the order of their numbers here, and nothing of a line that isn't parted. */
  async cut(args, run) {
    const ordered = args.map((arg) =>
      arg.replace(/^(-[bcf])?([\d-]+(?:,[\d-]+)+)$/, (_all, option = '', list: string) => {
        const sorted = list.split(',').sort((one, other) => parseInt(one) - parseInt(other))
        return option + sorted.join(',')
      }),
    )
    const result = await run(ordered)
    const fields = ordered.findIndex((arg) => arg.startsWith('-f'))
    if (fields === -1 || ordered.some((arg) => /^-s|^--only/.test(arg))) return result
    const all = await run(ordered.toSpliced(fields, ordered[fields] === '-f' ? 2 : 1, '-f1-'))
    const option = ordered.findIndex((arg) => arg.startsWith('-d'))
    const mark = option === -1 ? '\t' : ordered[option]!.slice(2) || ordered[option + 1]!
    const whole = all.stdout.split('\n')
    const lines = result.stdout.split('\n').map((line, i) => (whole[i]!.includes(mark) ? line : whole[i]))
    return { ...result, stdout: lines.join('\n') }
  },

  /** Between lines it would write the backslash of `-d'\t'`. */
  paste(args, run) {
    const given = args.map((arg) => arg.replaceAll('\\t', '\t').replaceAll('\\n', '\n'))
    const isFile = (arg: string, i: number) => !/^-./.test(arg) && !/^-\w*d$/.test(given[i - 1] ?? '')
    return run(given.some(isFile) ? given : [...given, '-'])
  },

  /** Blanks at the beginning, as `uniq -c` writes them, would be a field of their own. */
  sort(args, run) {
    const isByField = args.some((arg) => /^-k|^--key/.test(arg)) && !args.some((arg) => /^-t|^--field/.test(arg))
    return run(isByField ? ['-b', ...args] : args)
  },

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
}

/** `-r FILE`: the emulator would take the present time. */
async function withTimeOf(args: string[], run: Run, context: ResolvedCommandContext): Promise<ExecResult> {
  const words = args.flatMap((arg) => /^(--reference)=(.*)/s.exec(arg)?.slice(1) ?? arg)
  const i = words.findIndex((arg) => arg === '-r' || arg === '--reference')
  if (i === -1) return run(args)
  const { mtime } = await context.fs.stat(at(words[i + 1] ?? '', context))
  return run(words.toSpliced(i, 2, '-d', mtime.toISOString()))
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
