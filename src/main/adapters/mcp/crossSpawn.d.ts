declare module 'cross-spawn/lib/parse.js' {
  import type { SpawnOptions } from 'node:child_process'

  interface ParsedCommand {
    command: string
    args: string[]
    options: SpawnOptions
    /** Where the program lies; looked for only on Windows. */
    file?: string | null
  }

  /** Windows starts scripts such as `npx.cmd` only by way of its command interpreter; elsewhere nothing changes. */
  export default function parse(command: string, args: string[], options: SpawnOptions): ParsedCommand
}
