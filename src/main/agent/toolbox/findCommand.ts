/** `find`, which in the emulated shell would delete and move other files than it says. */
import { refuse, type Command } from './emulatedCommand.ts'

export const find: Command = async (args, run) => {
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
    else if (/^-i?(name|path)$/.test(args[i - 1] ?? '')) translated.push(args[i]!.replaceAll('[!', '[^'))
    else translated.push(args[i]!)
  }
  return run(translated)
}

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
