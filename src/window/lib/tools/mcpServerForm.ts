/** What the server dialog asks for, and the entry of `mcp.json` that comes out of it. */
import type { McpServerConfig } from '../../../common/types/mcp.ts'

interface McpServerForm {
  transport: 'stdio' | 'http'
  displayName: string
  command: string
  /** One line; blanks separate the arguments, and one that has blanks itself stands in quotes. */
  args: string
  url: string
  instructions: string
}

/** What keeps it from being stored; nothing when it can be. */
export type McpFormProblem = 'name' | 'command' | 'url' | 'address'

export const EMPTY_FORM: McpServerForm = {
  transport: 'stdio',
  displayName: '',
  command: '',
  args: '',
  url: '',
  instructions: '',
}

/** `id`: stands for the name of an entry that somebody pasted without one. */
export function formOf(config: McpServerConfig, id = ''): McpServerForm {
  const { displayName = id, instructions = '' } = config
  const named = { ...EMPTY_FORM, displayName, instructions }
  if (isHttp(config)) return { ...named, transport: 'http', url: config.url ?? '' }
  return { ...named, command: config.command ?? '', args: argumentsOf(config).map(quoted).join(' ') }
}

export function problemOf({ transport, displayName, command, url }: McpServerForm): McpFormProblem | undefined {
  if (displayName.trim() === '') return 'name'
  if (transport === 'stdio') return command.trim() === '' ? 'command' : undefined
  if (url.trim() === '') return 'url'
  return /^https?:$/.test(URL.parse(url.trim())?.protocol ?? '') ? undefined : 'address'
}

/**
 * An entry that is changed keeps what the dialog doesn't show, such as the keys that somebody wrote into the file, as long
 * as the server is still reached in the same way.
 */
export function configOf(form: McpServerForm, stored?: McpServerConfig): McpServerConfig {
  const instructions = form.instructions.trim()
  const notes = { displayName: form.displayName.trim(), ...(instructions && { instructions }) }
  const isSameWay = stored && formOf(stored).transport === form.transport
  const { instructions: _, ...kept } = isSameWay ? stored : ({} as Partial<McpServerConfig>)
  if (form.transport === 'http') {
    // With a command it would be started as a program.
    const { command: _command, args: _args, ...others } = kept as Partial<Program>
    return { ...others, type: 'http', url: form.url.trim(), ...notes }
  }
  const [command, ...first] = commandIn(form.command.trim())
  return { ...kept, command, args: [...first, ...argumentsIn(form.args)], ...notes } as McpServerConfig
}

/** People type the whole line that a manual prints. A path may have blanks, though, and then it is one program. */
function commandIn(line: string): string[] {
  return /^(?:["']|[\w.@-]+\s)/.test(line) ? argumentsIn(line) : [line]
}

/** A backslash is a part of Windows' paths, and nothing else. */
function argumentsIn(line: string): string[] {
  const written = line.match(/(?:"[^"]*"|'[^']*'|\S)+/g) ?? []
  return written.map((one) => one.replace(/"([^"]*)"|'([^']*)'/g, (_all, double, single) => double ?? single))
}

function quoted(argument: string): string {
  if (/^[^\s"']+$/.test(argument)) return argument
  if (!argument.includes('"')) return `"${argument}"`
  if (!argument.includes("'")) return `'${argument}'`
  return argument.replace(/[^"]+|"+/g, (piece) => (piece.startsWith('"') ? `'${piece}'` : `"${piece}"`))
}

/** People also write a single one without a list. */
function argumentsOf({ args = [] }: Program): string[] {
  return [args].flat().map(String)
}

type Program = Extract<McpServerConfig, { command: string }>

/** Written by hand, an address often stands alone. */
function isHttp(config: McpServerConfig): config is Exclude<McpServerConfig, Program> {
  return config.type === 'http' || (!('command' in config) && 'url' in config)
}

/** A name without Latin letters or digits still needs an id. */
export function serverIdFor(displayName: string, taken: readonly string[]): string {
  const words = displayName.trim().toLowerCase().replace(/\s+/g, '-')
  const letters = words.replace(/[^a-z0-9-]/g, '')
  const id = /[a-z0-9]/.test(letters) ? letters : 'mcp-server'
  if (!taken.includes(id)) return id
  let number = 1
  while (taken.includes(`${id}-${number}`)) number += 1
  return `${id}-${number}`
}
