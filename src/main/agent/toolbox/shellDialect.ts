/**
 * Where the emulated shell does something else than the one that models write for, and reports success. Here it does the
 * same, or says what it lacks and ends the command, before the rest of it harms files.
 */
import { isUtf8 } from 'node:buffer'
import type { Bash, CommandNode, ResolvedCommandContext, SimpleCommandNode, StatementNode, WordNode } from 'just-bash'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { ShellEmulator } from '../runtime/loadRuntime.ts'
import { assertHoldsText } from './readableText.ts'
import { runInDialect } from './shellCommands.ts'

/** What a shell knows without a program of that name. */
const BUILT_IN =
  `. : [ alias bg break builtin caller cd command compgen complete compopt continue declare dirs disown echo
  enable eval exec exit export false fc fg getopts hash help history jobs kill let local logout mapfile popd printf pushd
  pwd read readarray readonly return set shift shopt source suspend test times trap true type typeset ulimit umask unalias
  unset wait`.split(/\s+/)
/** Of dates those in words: a wrong number is a wrong date everywhere. */
const LACKS =
  /invalid (?:option|number of|date .*[a-z]{3}|regular)|unrecognized option|unknown (?:predicate|argument)|unexpected token|not (?:supported|implemented)/i
/** What they read may define functions. */
const READ_MORE = ['.', 'source', 'eval']
const CHANGES_FILES = ['rm', 'mv', 'cp', 'tee', '-delete']

/** `end` is called with what the shell lacks, when the script also changes files. */
export function teachDialect(emulator: ShellEmulator, shell: Bash, end: (reason: string) => void) {
  const known = new Set([...emulator.getCommandNames(), ...BUILT_IN])
  let changesFiles = false
  let readsMore = false
  /** What may fail without an end by `set -e`. */
  let excused: unknown[] = []

  for (const name of emulator.getCommandNames()) {
    shell.registerCommand({
      name,
      async execute(args, context) {
        const result = await runInDialect(name, args, context)
        if (changesFiles && result.exitCode !== 0 && LACKS.test(result.stderr)) end(result.stderr.trim())
        return result
      },
    })
  }
  shell.registerCommand({
    name: 'missing-command',
    async execute([name]) {
      const stderr = `bash: ${name}: command not found\n`
      if (changesFiles) end(stderr.trim())
      return { stdout: '', stderr, exitCode: 127 }
    },
  })
  shell.registerCommand({ name: 'as-letters', execute: asLetters })
  shell.registerTransformPlugin({
    name: 'dialect',
    transform({ ast }) {
      for (const node of nodesIn(ast)) {
        // The emulator would count on with 0.
        if (node.type === 'ArithCommandSubst' && String(node.command).includes('$')) {
          throw new Error('Nothing was run: $(…) within $((…)) sees no variables here. Put its result into one before.')
        }
        // In `case` the emulator would look for the sign itself.
        if (node.type === 'Glob') node.pattern = String(node.pattern).replaceAll('[!', '[^')
      }
      const commands = commandsIn(ast)
      excused = excusedIn(ast)
      for (const command of commands) if (command.type === 'FunctionDef') known.add(command.name)
      changesFiles ||= commands.some(doesChangeFiles)
      readsMore = commands.some(
        (command) => command.type === 'SimpleCommand' && READ_MORE.includes(textOf(command.name)),
      )
      commands.forEach(translate)
      return { ast }
    },
  })

  function translate(command: CommandNode) {
    if (command.type === 'For') {
      // Without a list it would take "copy of notes.txt" for three files.
      command.words ??= wordsOf('"$@"')
      return foldersOnly(command, command.words)
    }
    if (command.type !== 'SimpleCommand') return
    assertNoText(command)
    const name = textOf(command.name)
    if (['read', 'mapfile', 'readarray'].includes(name)) return readLetters(command, name === 'read')
    if (command.name && name && !name.includes('/') && !known.has(name) && !readsMore) {
      command.args.unshift(command.name)
      command.name = wordsOf('missing-command')[0]!
    }
    if (isScript(name)) {
      // Run by its name, it would pass by all that is put right here.
      command.args.unshift(command.name!)
      command.name = wordsOf('bash')[0]!
    }
    foldersOnly(command, command.assignments[0]?.array ?? command.args)
  }

  /** The emulator's `*\/` finds files as well: `rm -r *\/` would delete everything. */
  function foldersOnly(command: CommandNode, words: WordNode[]) {
    const patterns = words.filter(({ parts }) => {
      const last = parts.at(-1)
      return parts.some(({ type }) => type === 'Glob') && last?.type === 'Literal' && last.value.endsWith('/')
    })
    if (patterns.length === 0) return
    const at = words.indexOf(patterns[0]!)
    const others = words.filter((word) => !patterns.includes(word))
    words.splice(0, words.length, ...others.toSpliced(at, 0, ...wordsOf('"${_folders[@]}"')))
    const [empty, loop] = emulator.parse(
      '_folders=(); for _folder in _; do [ -d "$_folder" ] && _folders+=("$_folder/"); done',
    ).statements
    for (const found of commandsIn(loop)) if (found.type === 'For') found.words = patterns
    group(command, (inner) => [empty!, loop!, inner])
  }

  /** The emulator's `read` takes each byte for a letter: "Köln" would become "KÃ¶ln", in files and in their names. */
  function readLetters(command: SimpleCommandNode, isRead: boolean) {
    const words = command.args.map(textOf)
    const takesValue = isRead ? /^-\w*[dinNptu]$/ : /^-\w*[cCdnOsu]$/
    const names = words.filter((word, i) => /^[a-z_]\w*$/i.test(word) && !takesValue.test(words[i - 1] ?? ''))
    const isList = !isRead || words.some((word) => /^-\w*a/.test(word))
    if (names.length === 0) names.push(isRead ? 'REPLY' : 'MAPFILE')
    const values = names.map((name) => `${name} "\${#${name}[@]}" "\${${name}[@]}"`)
    const after = emulator.parse(`as-letters $? ${isList} ${values.join(' ')}`).statements
    const isExcused = excused.includes(command)
    group(command, (inner) => {
      // Turned around twice: the emulator's `set -e` ends at what fails in a group, also before `||`.
      for (const { pipelines } of isExcused ? [inner, ...after] : []) pipelines[0]!.negated = true
      return [inner, ...after]
    })
  }

  /** Puts others around a command, in its place. */
  function group(command: CommandNode, around: (inner: StatementNode) => StatementNode[]) {
    const inner = emulator.parse('true').statements[0]!
    inner.pipelines[0]!.commands = [{ ...command }]
    for (const key of Object.keys(command)) Reflect.deleteProperty(command, key)
    Object.assign(command, { type: 'Group', body: around(inner), redirections: [] })
  }

  function wordsOf(text: string): WordNode[] {
    return commandsIn(emulator.parse(`true ${text}`)).flatMap((found) =>
      found.type === 'SimpleCommand' ? found.args : [],
    )
  }
}

/**
 * Gets the status to pass on, whether the variables are lists, and of each its name, how many values it has, and these.
 */
async function asLetters([status, isList, ...rest]: string[], { assignShellVariable }: ResolvedCommandContext) {
  while (rest.length > 0) {
    const [name, count] = rest.splice(0, 2)
    for (const [i, value] of rest.splice(0, Number(count)).entries()) {
      const bytes = Buffer.from(value, 'latin1')
      if (!/[\x80-\xff]/.test(value) || /[^\0-\xff]/.test(value) || !isUtf8(bytes)) continue
      await assignShellVariable?.(name!, bytes.toString(), isList === 'true' ? String(i) : undefined)
    }
  }
  return { stdout: '', stderr: '', exitCode: Number(status) }
}

/** As the tool `write`, which a model would otherwise go around. */
function assertNoText({ name, redirections }: SimpleCommandNode) {
  const isHere = redirections.some(({ operator }) => operator.startsWith('<<'))
  const isText = ['echo', 'printf', ...(isHere ? ['cat'] : [])].includes(textOf(name))
  for (const { operator, target } of isText ? redirections : []) {
    if (operator.startsWith('>') && target.type === 'Word') assertHoldsText(textOf(target))
  }
}

const isScript = (name: string) => name.includes('/') && !/^(\/usr)?\/bin\//.test(name)

function doesChangeFiles(command: CommandNode): boolean {
  if (command.type !== 'SimpleCommand') return false
  const writes = command.redirections.some(
    ({ operator, target }) => /^&?>>?\|?$/.test(operator) && target.type === 'Word' && textOf(target) !== '/dev/null',
  )
  // Also what `xargs` and `find` run.
  const words = [command.name, ...command.args].map(textOf)
  const edits = words.includes('sed') && words.some((word) => /^-\w*i|^--in-place/.test(word))
  return writes || edits || words.some((word) => CHANGES_FILES.includes(word))
}

function nodesIn(node: unknown): Record<string, unknown>[] {
  if (Array.isArray(node)) return node.flatMap(nodesIn)
  return isRecord(node) ? [node, ...Object.values(node).flatMap(nodesIn)] : []
}

function excusedIn(ast: unknown): unknown[] {
  const nodes = nodesIn(ast)
  const conditions = nodes.flatMap(({ condition }) => condition)
  const statements = nodes.filter(({ type }) => type === 'Statement') as unknown[] as StatementNode[]
  return statements.flatMap((statement) => {
    const isExcused = statement.operators.length > 0 || conditions.includes(statement)
    return statement.pipelines.flatMap(({ negated, commands }) => (isExcused || negated ? commands : []))
  })
}

function commandsIn(node: unknown): CommandNode[] {
  const isCommand = ({ type }: Record<string, unknown>) =>
    ['SimpleCommand', 'For', 'FunctionDef'].includes(String(type))
  return nodesIn(node).filter(isCommand) as unknown[] as CommandNode[]
}

/** None for a word that depends on variables. */
function textOf(word: WordNode | null): string {
  const parts = (word?.parts ?? []).flatMap((part) => (part.type === 'DoubleQuoted' ? part.parts : part))
  return parts.every((part) => 'value' in part) ? parts.map((part) => part.value).join('') : ''
}
