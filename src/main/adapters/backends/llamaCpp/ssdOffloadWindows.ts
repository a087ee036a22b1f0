/** What the partner's build needs of Windows: a service of its own, registered and removed with the administrator's consent. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Log } from '../../../observability/log.ts'
import { runElevatedBatch } from '../../install/elevated/elevatedBatch.ts'
import type { runCommand } from '../../install/processes/osProcessHelper.ts'
import { ssdOffloadBuildFromProductVersion } from './ssdOffload.ts'
import { LLAMACPP_SSD_OFFLOAD_PROCESS_NAME } from './variants.ts'

/**
 * File names relative to a tree. An empty deleteScript means that there is none to run.
 */
interface OffloadScripts {
  createScript: string
  deleteScript: string
}

/**
 * The command runner is handed in, so a test can replace it; name is the source given with log
 * lines.
 */
interface Effects {
  name: string
  log: Log
  run: typeof runCommand
}

/**
 * Both scripts are looked for before anything runs, so a missing create script can't leave the old
 * service removed with no successor. They share one batch, deletion first. Unlike
 * stopOffloadRuntime, this lets failures reach the caller.
 */
export async function configureOffloadService(tree: string, scripts: OffloadScripts, effects: Effects): Promise<void> {
  const paths = [scripts.deleteScript, scripts.createScript].map((script) => join(tree, script))
  const missing = paths.find((path) => !existsSync(path))
  if (missing) throw new Error(`Required SSD offload setup script not found: ${missing}`)
  await runElevatedBatch(
    paths.map((path) => `call "${path}"`),
    tree,
    effects,
  )
}

/** Of these trees, those from which the partner's runtime may still run. */
export function trevaneCleanupDirs(trees: string[], { deleteScript }: OffloadScripts): string[] {
  // An empty script name has to go: joined to a tree it gives the tree itself, and each existing
  // folder would count as marked.
  const marks = [LLAMACPP_SSD_OFFLOAD_PROCESS_NAME, deleteScript].filter(Boolean)
  return trees.filter((tree) => marks.some((mark) => existsSync(join(tree, mark))))
}

/** Before a tree goes. Never fails: who declines the prompt is told by Windows what holds the files. */
export async function stopOffloadRuntime(trees: string[], scripts: OffloadScripts, effects: Effects): Promise<void> {
  const held = trevaneCleanupDirs(trees, scripts)
  if (held.length === 0) return
  // For each tree the service is removed before the process is killed. The batch needs call to
  // come back from a script and go on with the next line; taskkill goes by image name and takes
  // child processes along.
  const lines = held.flatMap((tree) => {
    const script = join(tree, scripts.deleteScript)
    const hasScript = scripts.deleteScript !== '' && existsSync(script)
    const removal = hasScript ? [`call "${script}"`] : []
    return [`cd /d "${tree}"`, ...removal, `taskkill /F /IM "${LLAMACPP_SSD_OFFLOAD_PROCESS_NAME}" /T`]
  })
  effects.log.info('Stopping SSD offload Windows service and nmb.exe before cleanup', effects.name)
  await runElevatedBatch(lines, held[0]!, effects).catch((error) =>
    effects.log.warn(`Failed to stop SSD offload artifacts before cleanup: ${error}`, effects.name),
  )
}

/**
 * Gives undefined when the program is absent, when its stamp lacks the partner's form, and when
 * PowerShell fails; only the last is logged.
 */
export async function readInstalledOffloadBuild(
  program: string,
  { name, log, run }: Effects,
): Promise<string | undefined> {
  if (!existsSync(program)) return undefined
  // PowerShell reads a doubled apostrophe inside single quotes as one, so a folder called it's is
  // written it''s and doesn't end the string early.
  const question = `(Get-Item -LiteralPath '${program.replaceAll("'", "''")}').VersionInfo.ProductVersion`
  try {
    const args = ['-NoProfile', '-NonInteractive', '-Command', question]
    return ssdOffloadBuildFromProductVersion((await run('powershell.exe', args, { timeoutMs: 30_000 })).stdout)
  } catch (error) {
    log.warn(`Could not read the Nimbrel build of ${program}: ${error}`, name)
  }
}
