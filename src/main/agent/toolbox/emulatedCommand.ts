/** A command of the emulated shell, as what stands around it sees it. */
import type { ExecResult, ResolvedCommandContext } from 'just-bash'

export type Run = (args: string[]) => Promise<ExecResult>
/** `run` is the emulator's own command. */
export type Command = (args: string[], run: Run, context: ResolvedCommandContext) => Promise<ExecResult>

export const at = (path: string, { fs, cwd }: ResolvedCommandContext) => fs.resolvePath(cwd, path)
export const refuse = (reason: string) => ({ stdout: '', stderr: `${reason}\n`, exitCode: 2 })
