/** `awk`, `grep` and `sed` of the emulated shell, whose expressions mean something else than those that models write. */
import { posix } from 'node:path'
import { at, refuse, type Command } from './emulatedCommand.ts'
import { ADDRESS, SUBSTITUTE } from './lackingForms.ts'

/** Also those of other languages: to the emulator, "Müller" isn't made of letters only. */
const LETTER = 'A-Za-zÀ-ÖØ-öø-ӿ'
const CLASSES = /(?<!\[[^\]]*)\\w|\\[^w]|\[:(?:alpha|alnum|lower|upper):\]/gs
const asClass = (sign: string) =>
  ({
    '\\<': '\\b',
    '\\>': '\\b',
    '\\w': `[${LETTER}0-9_]`,
    '[:alpha:]': LETTER,
    '[:alnum:]': `${LETTER}0-9`,
    '[:lower:]': 'a-zß-öø-ÿ',
    '[:upper:]': 'A-ZÀ-ÖØ-Þ',
  })[sign] ?? sign

/** One sign that the emulator would take for an expression: `.` for any letter. */
const AWK_SEPARATOR = /\bFS\s*=\s*"([.|+*?$(){}])"/g
/** Where nothing is found, the emulator would write the line anew all the same, with other separators. */
const AWK_FIELD_CHANGE = /\bg?sub\((\/(?:\\.|[^/\\])+\/),\s*(?:"(?:\\.|[^"\\])*"|[^",()]+),\s*(\$\w+)\)/g
/** Also texts and expressions, which may hold the word. */
const AWK_LENGTH = /"(?:\\.|[^"\\])*"|(?<=(?:^|[({,;!~&|])\s*)\/(?:\\.|[^/\\\n])+\/|\blength\b(?!\s*\()/gm
/** A name that is put together, of which the emulator takes the first part only: `print > $1 ".txt"`. */
const AWK_OUTPUT =
  /(\bprintf?\b(?:"(?:\\.|[^"\\])*"|\((?:[^()]|\([^()]*\))*\)|[^"();}\n>|])*>>?)\s*((?:"(?:\\.|[^"\\])*"|[^";}\n|])+)/g

/** To name an entry makes it, for `$0 in seen`. */
const AWK_ENTRY = /(?<=[{;\n]\s*)([a-z_]\w*\[[^\]\n]+\])(?=\s*[;}\n])/gi

/** Of 10 * 1.19 the emulator makes 11.899999999999999. What stood there before stays as it is. */
const TOO_EXACT = /(?<![\d.])(?=[\d.]{17})\d+\.\d+/g

export const awk: Command = async (args, run, context) => {
  const i = args.findIndex((arg, place) => !arg.startsWith('-') && !/^-[Fv]$/.test(args[place - 1] ?? ''))
  if (i === -1) return run(args)
  // As AWK_SEPARATOR.
  const options = args.slice(0, i).map((arg) => arg.replace(/^(-F)?([.|+*?$(){}])$/, '$1[$2]'))
  const isValue = (arg: string) => /^[a-z_]\w*=/i.test(arg)
  const files = args.slice(i + 1)
  while (isValue(files[0] ?? '')) options.push('-v', files.shift()!)
  if (files.some(isValue)) return refuse('awk: a value behind a file is not supported here: use -v')
  const given = options.join('\n').matchAll(/^(?:-v\n?)(O?[FR]S)=(.*)$/gm)
  const begin = [...given].map(([, name, value]) => `${name}="${value!.replaceAll('"', '\\"')}";`).join('')
  const program = args[i]!.replaceAll(AWK_LENGTH, (found) => (found === 'length' ? 'length($0)' : found))
  const whole = (begin ? `BEGIN{${begin}} ${program}` : program)
    .replaceAll(CLASSES, asClass)
    .replaceAll(AWK_OUTPUT, '$1 ($2)')
    .replaceAll(AWK_SEPARATOR, 'FS="[$1]"')
    .replaceAll(AWK_FIELD_CHANGE, '($2 ~ $1 ? $& : 0)')
    .replaceAll(AWK_ENTRY, '$1 = $1 ""')
  const result = await run([...options, whole, ...files])
  if (result.stdout.search(TOO_EXACT) === -1) return result
  const read = files.map((file) => context.fs.readFile(at(file, context)).catch(() => ''))
  const before = [...args, String(context.stdin), ...(await Promise.all(read))].join('\n')
  const round = (found: string) => (before.includes(found) ? found : String(Number(Number(found).toPrecision(12))))
  return { ...result, stdout: result.stdout.replaceAll(TOO_EXACT, round) }
}

/** Those that a backslash turns from a sign into an operator, or back; in brackets each is itself. */
const SIGNS = String.raw`\[\^?\]?(?:\[:\w+:\]|[^\]])*\]|\\.|[+?|(){}]`
/** What only an extended expression would take for more than itself: `*` at the beginning, `^` and `$` in the middle. */
const LITERAL = String.raw`(?<=^\^?)\*|(?<!^|\\[(|])\^|\$(?!$|\\[)|])`
const ofBasic = new RegExp(`${SIGNS}|${LITERAL}`, 'gms')
const ofExtended = new RegExp(SIGNS, 'gs')
const turned = (sign: string) => (sign.length === 1 ? `\\${sign}` : /^\\[+?|(){}]$/.test(sign) ? sign.slice(1) : sign)

/** The emulator's `grep` takes the names of files for patterns: of `list[1].txt` it would find nothing. */
const asOneName = (path: string) => path.replaceAll(/[*?[](?=[^/]*$)/g, '[$&]')

export const grep: Command = async (args, run, context) => {
  const end = args.includes('--') ? args.indexOf('--') : args.length
  const isValue = (i: number) => /^-\w*[ABCefm]$/.test(args[i - 1] ?? '')
  const words = args.flatMap((arg, i) => (i > end || !(arg.startsWith('-') || isValue(i)) ? i : []))
  const options = args.filter((arg, i) => i < end && arg.startsWith('-') && !isValue(i))
  const places = words.slice(options.some((arg) => /^-\w*[ef]|^--(regexp|file)=/.test(arg)) ? 0 : 1)
  const isBasic = !options.some((arg) => /^-\w*[EFPf]|^-\w*e.|^--(extended|fixed|perl|regexp|file)/.test(arg))
  const isPattern = (i: number) => (places.length < words.length ? i === words[0] : /^-\w*e$/.test(args[i - 1] ?? ''))
  const isOnly = options.some((arg) => /^-[a-zA-Z]*o|^--only-matching$/.test(arg) && !/F/.test(arg))
  const given = args.map((arg, i) => {
    if (places.includes(i)) return asOneName(arg)
    const pattern = arg.replaceAll(CLASSES, asClass)
    // Of basic ones the emulator would miss most: `p\+`, and the first half of `3$\|7$`.
    const extended = isBasic && isPattern(i) ? pattern.replaceAll(ofBasic, turned) : pattern
    // With `-o`, whatever also fits nothing would end the search: `[0-9]*`.
    return isOnly && isPattern(i) ? extended.replace(/^(\[[^\]]+\]|\\?[^\\])\*$/, '$1+') : extended
  })
  const isWhole = given.some((arg) => /^-\w*w|^--word|\\b/.test(arg))
  if (isWhole && given.some((arg, i) => !places.includes(i) && /[^\0-\x7f]/.test(arg))) {
    return refuse('grep: whole words with other letters than a to z are not supported here')
  }
  const searched = run([...(isBasic ? ['-E', ...given] : given), ...(await alsoSearched())])
  if (!args.some((arg) => /^-\w*o|^--only-matching$/.test(arg))) return searched
  // Where `[0-9]*` fits no letter at the end of a line, the emulator fails, and says of a file that there is none.
  const result = await searched.catch((error) => {
    if (!String(error).includes('out of bounds')) throw error
  })
  const found = await Promise.all(places.map((i) => context.fs.exists(at(args[i]!, context))))
  if (result && (found.includes(false) || !result.stderr.includes('No such file'))) return result
  return refuse('grep: -o with what may fit no letter is not supported here: use -E, and + in place of *')

  /** Without a folder the emulator finds nothing, and never what is hidden, such as `.env`. */
  async function alsoSearched(): Promise<string[]> {
    if (!args.some((arg) => /^-\w*[rR]|^--recursive$/.test(arg))) return []
    const hidden: string[] = []
    for (const place of places.length > 0 ? places.map((i) => args[i]!) : ['.']) {
      const names = await context.fs.readdir(at(place, context)).catch(() => [])
      hidden.push(...names.filter((name) => /^\.(?!git$)/.test(name)).map((name) => posix.join(place, name)))
    }
    return [...(places.length > 0 ? [] : ['.']), ...hidden.map(asOneName)]
  }
}

/** Text in the line of `a\`, `i\` or `c\`, which the emulator would write with the backslash. */
const SED_TEXT = new RegExp(String.raw`^((?:${ADDRESS},?)*!?\s*[aic])\\(?=[^\s\\])`, 'gm')
/** There a slash needs no backslash, and the emulator would write it: such a comment never ends. */
const SED_ADDED = new RegExp(String.raw`^((?:${ADDRESS},?)*!?\s*[aic]\s)(.*)`, 'gm')
/** The emulator would end it at its first line already. */
const SED_RANGE = /(\/(?:\\.|[^/\\])+\/),\s*(\/(?:\\.|[^/\\])+\/)/g
/** After commands with texts of their own, which are left alone. */
const SED_ADDRESS = new RegExp(
  String.raw`${SUBSTITUTE}(?:\\.|(?!\k<mark>).)*\k<mark>|[aic][\\ ].*|\/(?:\\.|[^/\\])+\/`,
  'g',
)
/** Also with `-E` the emulator takes them for basic ones, and an anchor only at the edge of a group. */
const asAddress = (found: string, isExtended: boolean) =>
  found.startsWith('/')
    ? (isExtended ? found.replaceAll(ofExtended, turned) : found)
        .replaceAll(/(?<=\\\|)\^/g, String.raw`\(^\)`)
        .replaceAll(/\$(?=\\\|)/g, String.raw`\($\)`)
    : found
/** What comes before the new text, and this. */
const SED_REPLACEMENT = new RegExp(String.raw`(${SUBSTITUTE})((?:\\.|(?!\k<mark>).)*)(?=\k<mark>)`, 'g')
/** The emulator would make `C:Users` of `C:\\Users`. */
const keepBackslashes = (_all: string, before: string, _mark: string, text: string) =>
  before + text.replaceAll(/\\./gs, (pair) => (pair === '\\\\' ? pair + pair : pair))

export const sed: Command = async (args, run, context) => {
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
  const isExtended = args.some((arg) => /^-[insuz]*[Er]|^--regexp-extended$/.test(arg))
  const first = args.findIndex((arg) => !arg.startsWith('-'))
  const isScript = (i: number) =>
    args.some((arg) => /^-\w*e$/.test(arg)) ? /^-\w*e$/.test(args[i - 1] ?? '') : i === first
  // The emulator would leave out all files after one that is missing, such as the half of a name with blanks.
  const isGiven = (i: number) => i >= first && !args[i]!.startsWith('-') && !isScript(i) && args[i - 1] !== '-f'
  const exists = await Promise.all(args.map(async (arg, i) => !isGiven(i) || context.fs.exists(at(arg, context))))
  const missing = args.filter((_, i) => !exists[i])
  const isAnyLeft = args.some((_, i) => isGiven(i) && exists[i])
  const translated = args.flatMap((arg, i) => {
    if (isAnyLeft && !exists[i]) return []
    return /^(-i|--in-place=)/.test(arg)
      ? '-i'
      : (isScript(i) ? arg.replaceAll(SED_ADDRESS, (found) => asAddress(found, isExtended)) : arg)
          .replaceAll(SED_TEXT, '$1 ')
          .replaceAll(SED_ADDED, (_all, before: string, text: string) => before + text.replaceAll('\\/', '/'))
          .replaceAll(CLASSES, asClass)
          .replaceAll(/\\x2([27])/g, (_all, code) => (code === '2' ? '"' : "'"))
          .replaceAll(SED_REPLACEMENT, keepBackslashes)
  })
  const result = await run(translated)
  if (!isAnyLeft || missing.length === 0) return result
  const refusals = missing.map((name) => `sed: can't read ${name}: No such file or directory\n`).join('')
  return { ...result, stderr: refusals + result.stderr, exitCode: result.exitCode || 2 }
}
