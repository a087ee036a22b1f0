/**
 * How servers of `uv` and `uvx` start. Both are the application's own, so that the user needs neither. uv asks its index at
 * every start, and servers name the packages they need too loosely; what goes wrong for that alone is tried once more.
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
  words: RegExp
  /** Arguments that go before the package that `uvx` runs. */
  args?: string[]
  env?: Record<string, string>
}

interface StdioCommand {
  command: string
  args: string[]
  /** Nothing when uv has no part in it. */
  uv?: 'uv' | 'uvx'
}

const SECOND_STARTS: SecondStart[] = [
  // No network: all of it may lie on the disk since the last time.
  { words: /Failed to fetch|error sending request|dns error/i, env: { UV_OFFLINE: '1' } },
  // Written for the first version of the protocol's package, and run with the second.
  {
    words: /No module named 'mcp\.|cannot import name .+ from 'mcp\b|'(?:Server|FastMCP)' object has no attribute/,
    args: ['--with', 'mcp<2'],
  },
]

/** What uv says when a second start didn't help either. It tells nothing about the server. */
const IN_VAIN = /No solution found|network was disabled|`UV_OFFLINE`/i

export function resolveStdioCommand(
  command: string,
  args: string[],
  uv: string,
  more: readonly SecondStart[] = [],
): StdioCommand {
  const program = programOf(command)
  if (program === 'uv') return { command: uv, args, uv: 'uv' }
  if (program === 'uvx') {
    return { command: uv, args: ['tool', 'run', ...more.flatMap(({ args: extra = [] }) => extra), ...args], uv: 'uvx' }
  }
  return { command, args }
}

function programOf(command: string): string {
  const program = process.platform === 'win32' ? win32.basename(command) : basename(command)
  return program.toLowerCase().replace(/\.exe$/, '')
}

export function secondStartAfter(
  output: string,
  { uv }: StdioCommand,
  tried: readonly SecondStart[],
): SecondStart | undefined {
  return SECOND_STARTS.find(
    (start) => uv && !tried.includes(start) && start.words.test(output) && (uv === 'uvx' || !start.args),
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
