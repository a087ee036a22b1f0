/**
 * How servers of `uv`, `uvx` and `npx` start. The first two are the application's own, so that the user needs neither. All ask
 * an index at every start, and servers name the packages they need too loosely; what goes wrong for that alone is tried once
 * more.
 */
import { readdirSync } from 'node:fs'
import { basename, delimiter, join, win32 } from 'node:path'
import type { McpServerConfig } from '../../../common/types/mcp.ts'

export interface UvPlaces {
  uv: string
  /** Where the application keeps its Python; it may not be there yet. */
  pythons: string
}

/**
 * Whether a server may start in an agent's folder. Only those of `uvx` run nothing that lies there: for `npx` or `python -m` an
 * agent could put its own program in the place of the server, and so leave its sandbox.
 */
export function mayStandAnywhere(config: McpServerConfig): boolean {
  return 'command' in config && programOf(String(config.command)) === 'uvx'
}

/** Another way to start a server, after its program has ended with certain words. */
export interface SecondStart {
  of: Launcher[]
  words: RegExp
  /** The next time it begins as before. */
  isForOnce?: boolean
  /** Arguments that go before the package that `uvx` runs. */
  args?: string[]
  env?: Record<string, string>
}

interface StdioCommand {
  command: string
  args: string[]
  /** What fetches and starts it; nothing for a program that is there. */
  by?: Launcher
}

type Launcher = 'uv' | 'uvx' | 'npx'

const SECOND_STARTS: SecondStart[] = [
  // No network: all of it may lie on the disk since the last time.
  { of: ['uv', 'uvx'], words: /Failed to fetch|error sending request|dns error/i, env: { UV_OFFLINE: '1' } },
  // Written for the first version of the protocol's package, and run with the second.
  {
    of: ['uvx'],
    words: /No module named 'mcp\.|cannot import name .+ from 'mcp\b|'(?:Server|FastMCP)' object has no attribute/,
    args: ['--with', 'mcp<2'],
  },
  // Now with its own patience, for what isn't on the disk yet. Registries also turn busy for a moment.
  {
    of: ['npx'],
    words: /^npm (?:error|ERR!) code (?:E(?:CONN|NOTFOUND|TIMEDOUT|AI_AGAIN|408|420|429|5\d\d)|ERR_SOCKET_TIMEOUT)/m,
    isForOnce: true,
  },
]
/** Without a network npm tries for minutes before it takes what is on the disk. */
const IMPATIENTLY = ['--fetch-retries=0']

/** What uv says when a second start didn't help either. It tells nothing about the server. */
const IN_VAIN = /No solution found|network was disabled|`UV_OFFLINE`/i

export function resolveStdioCommand(
  command: string,
  args: string[],
  uv: string,
  more: readonly SecondStart[] = [],
): StdioCommand {
  const program = programOf(command)
  if (program === 'uv') return { command: uv, args, by: 'uv' }
  if (program === 'uvx') {
    return { command: uv, args: ['tool', 'run', ...more.flatMap(({ args: extra = [] }) => extra), ...args], by: 'uvx' }
  }
  if (program === 'npx') return { command, args: [...(more.length === 0 ? IMPATIENTLY : []), ...args], by: 'npx' }
  return { command, args }
}

function programOf(command: string): string {
  const program = process.platform === 'win32' ? win32.basename(command) : basename(command)
  return program.toLowerCase().replace(/\.(?:exe|cmd)$/, '')
}

export function secondStartAfter(
  output: string,
  { by }: StdioCommand,
  tried: readonly SecondStart[],
): SecondStart | undefined {
  return SECOND_STARTS.find(
    (start) => by && start.of.includes(by) && !tried.includes(start) && start.words.test(output),
  )
}

export function wasInVain(output: string): boolean {
  return IN_VAIN.test(output)
}

/** The application's Python comes last: it is for computers that have none. */
export function withOwnPython(env: Record<string, string>, pythons: string): Record<string, string> {
  const name = Object.keys(env).find((key) => key.toUpperCase() === 'PATH') ?? 'PATH'
  const folders = [env[name], ...pythonFolders(pythons)].filter(Boolean)
  return { ...env, [name]: folders.join(delimiter) }
}

function pythonFolders(pythons: string): string[] {
  try {
    const found = readdirSync(pythons).filter((folder) => folder.startsWith('cpython-'))
    return found.map((folder) => (process.platform === 'win32' ? join(pythons, folder) : join(pythons, folder, 'bin')))
  } catch {
    return []
  }
}
