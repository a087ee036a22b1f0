/** What the application puts into ComfyUI's folder: where its models are, its own custom nodes, and the shim for the maker's GPUs. */
import { existsSync } from 'node:fs'
import { cp, mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { extractMessage } from '../../../../common/lib/appErrors.ts'
import type { Log } from '../../../observability/log.ts'
import { ProcessError } from '../../install/processes/osProcessHelper.ts'
import { patchFile } from '../hijacks.ts'
import { extraModelPaths, updateModelPaths } from './modelFolders.ts'
import type { ComfyUiVariant } from './variants.ts'

/**
 * Edits a ComfyUI folder in place and never starts ComfyUI itself. configureComfyUi first puts two
 * Python lines into comfy/model_management.py, or takes them out, as the variant demands, and then
 * passes the folder to updateModelPaths. Adding starts with removing, so both ways share
 * removeShim. installBuiltinCustomNodes stands apart and copies shipped folders into custom_nodes.
 */
const SOURCE = 'comfyui-backend'
const SHIM_IMPORT = 'from torquex_to_cuda import torquex_init'
const SHIM_CALL = 'torquex_init()'
/**
 * Serves twice: as the place where the two lines are patched in, and as the test whether this
 * ComfyUI needs them.
 */
const SHIM_BELONGS_AFTER = 'from comfy.model_management import get_model'

export async function configureComfyUi(
  serviceDir: string,
  variant: ComfyUiVariant,
  log: Log,
  installShim: () => Promise<void>,
): Promise<void> {
  try {
    // Every other variant strips the lines, so a folder that was once set up for xpu keeps no
    // import of the shim after a switch.
    if (variant === 'xpu') await addShim(serviceDir, log, installShim)
    else await removeShim(serviceDir)
    await updateModelPaths(serviceDir, extraModelPaths)
  } catch (error) {
    log.error(`Failed to configure ComfyUI: ${error}`, SOURCE)
    // A ProcessError passes through unwrapped, so callers can still tell it by its class; other
    // errors get a readable message and keep the original as cause.
    if (error instanceof ProcessError) throw error
    throw new Error(`Failed to configure extra model paths for comfyUI: ${extractMessage(error)}`, { cause: error })
  }
}

/** Only older versions of ComfyUI need it, so only they can fail for the want of it. */
async function addShim(serviceDir: string, log: Log, installShim: () => Promise<void>) {
  const file = modelManagement(serviceDir)
  // Has to come before the file is read, so that the code examined below is free of lines from an
  // earlier run.
  await removeShim(serviceDir)
  // A missing file reads as empty text, which lacks the anchor line, so it ends in the log message
  // below and not in an error.
  const code = existsSync(file) ? await readFile(file, 'utf8') : ''
  if (!code.includes(SHIM_BELONGS_AFTER)) return log.info('This version of ComfyUI needs no shim', SOURCE)
  // The package comes before the import of it: if installShim fails, the Python file is still
  // without the two lines.
  await installShim()
  await patchFile(file, SHIM_BELONGS_AFTER, [SHIM_IMPORT, SHIM_CALL])
}

/** Tells whether there was one. */
export async function removeShim(serviceDir: string): Promise<boolean> {
  const file = modelManagement(serviceDir)
  if (!existsSync(file)) return false
  const code = await readFile(file, 'utf8')
  const without = [SHIM_IMPORT, SHIM_CALL].reduce((text, line) => {
    // Unescaped, the parentheses of torquex_init() would be an empty group and the call would not
    // match. Indentation and either kind of line ending are accepted, and the line break goes too,
    // so no blank line is left.
    const found = new RegExp(`^[ \\t]*${line.replace(/[()]/g, '\\$&')}\\r?\\n`, 'm')
    return text.replace(found, '')
  }, code)
  if (without === code) return false
  await writeFile(file, without)
  return true
}

function modelManagement(serviceDir: string): string {
  return join(serviceDir, 'comfy', 'model_management.py')
}

/** They are replaced each time, so that an old installation gets the present ones. */
export async function installBuiltinCustomNodes(shipped: string, serviceDir: string, log: Log): Promise<void> {
  if (!existsSync(shipped)) return log.info(`No builtin custom nodes at ${shipped}`, SOURCE)
  try {
    const target = join(serviceDir, 'custom_nodes')
    await mkdir(target, { recursive: true })
    for (const entry of await readdir(shipped, { withFileTypes: true })) {
      // Loose files beside the folders are skipped. cp overwrites files of the same name and
      // leaves alone what exists only in the target.
      if (entry.isDirectory()) await cp(join(shipped, entry.name), join(target, entry.name), { recursive: true })
    }
  } catch (error) {
    throw new Error(`Failed to install builtin custom nodes: ${extractMessage(error)}`, { cause: error })
  }
}
