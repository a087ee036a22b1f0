/**
 * Runs command lines with administrator rights on Windows, all behind one prompt. Every line runs whatever the lines
 * before it returned, and none of their results comes back: callers look at the effect themselves.
 */
import { randomUUID } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import type { Log } from '../../../observability/log.ts'
import { runCommand } from '../processes/osProcessHelper.ts'

interface ElevatedBatchOptions {
  /** The calling service's id, for the log. */
  name: string
  log: Pick<Log, 'info' | 'warn'>
  run?: typeof runCommand
}

/** The lines are those of a batch file: callers quote their paths, and a loop variable takes two percent signs. */
export async function runElevatedBatch(
  commands: string[],
  workingFolder: string,
  { name, log, run = runCommand }: ElevatedBatchOptions,
): Promise<void> {
  const body = elevatedScriptBody(commands)
  if (!body) return
  log.info(`Running ${body.split('\r\n').length - HEAD.length} elevated command(s) in a single UAC prompt`, name)
  // Its content runs as administrator, so the file is new, the user's own, and its name can't be guessed.
  const file = join(tmpdir(), `zmbx-trevane-elevated-${Date.now()}-${randomUUID()}.cmd`)
  try {
    await writeFile(file, body, { flag: 'wx', mode: 0o600 })
    const { stdout, stderr } = await run('powershell.exe', elevatedPowershellArgs(file, workingFolder))
    if (stdout) log.info(stdout, name)
    if (stderr) log.warn(stderr, name)
  } catch (error) {
    throw new Error(`Failed to run elevated batch: ${extractMessage(error)}`, { cause: error })
  } finally {
    await rm(file, { force: true }).catch((error) =>
      log.warn(`Failed to remove temporary elevated script ${file}: ${error}`, name),
    )
  }
}

/** The system's own encoding would garble a path with an umlaut. */
const HEAD = ['@echo off', 'chcp 65001 >nul']

/** Nothing when every line is blank. */
export function elevatedScriptBody(commands: string[]): string | undefined {
  const lines = commands.filter((command) => command.trim())
  return lines.length > 0 ? [...HEAD, ...lines].join('\r\n') : undefined
}

export function elevatedPowershellArgs(file: string, workingFolder: string): string[] {
  const quoted = (path: string) => `'${path.replaceAll("'", "''")}'`
  return [
    '-NoProfile',
    '-NonInteractive',
    '-Command',
    `Start-Process -FilePath ${quoted(file)} -WorkingDirectory ${quoted(workingFolder)} -Verb RunAs -Wait`,
  ]
}
