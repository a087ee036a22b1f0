/** Files that the user attaches to a prompt: a copy in the workspace, which the agent uses with its ordinary tools. */
import { existsSync, mkdirSync, realpathSync, writeFileSync } from 'node:fs'
import { copyFile, rm, writeFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { pathInside } from '../../kernel/files/folderPaths.ts'
import { isDeviceName } from '../../kernel/files/windowsNames.ts'

const ATTACHMENTS_DIR = 'attachments'

/** Copies a file, given by its path or its bytes, into the workspace. Answers the copy's path there. */
export async function importAttachment(
  workspaceDir: string,
  name: string,
  source: string | Uint8Array,
): Promise<string> {
  const copy = claimCopy(workspaceDir, name)
  try {
    await (typeof source === 'string' ? copyFile(source, copy.file) : writeFile(copy.file, source))
  } catch (error) {
    await rm(copy.file, { force: true })
    throw error
  }
  return copy.path
}

/** Nothing else runs in between, so two copies never share a name. */
function claimCopy(workspaceDir: string, name: string): { file: string; path: string } {
  const root = realpathSync(workspaceDir)
  const refused = `Refusing to write an attachment outside the workspace: ${name}`
  mkdirSync(join(root, ATTACHMENTS_DIR), { recursive: true })
  // The folder may be a link that leads elsewhere.
  const folder = realpathSync(join(root, ATTACHMENTS_DIR))
  if (pathInside(root, folder) === undefined) throw new Error(refused)
  const file = freeName(folder, safeName(name))
  if (pathInside(folder, join(folder, file)) === undefined) throw new Error(refused)
  writeFileSync(join(folder, file), '', { flag: 'wx' })
  return { file: join(folder, file), path: `${ATTACHMENTS_DIR}/${file}` }
}

function safeName(name: string): string {
  const last = name.split(/[/\\]/).at(-1) ?? ''
  // oxlint-disable-next-line no-control-regex
  const plain = last.replace(/[\u0000-\u001f<>:"|?*]/g, '').replace(/^\.+|[. ]+$/g, '')
  return isDeviceName(plain) ? `_${plain}` : plain || 'attachment'
}

function freeName(folder: string, name: string): string {
  const extension = extname(name)
  const stem = name.slice(0, name.length - extension.length)
  let free = name
  for (let count = 2; existsSync(join(folder, free)); count += 1) free = `${stem}-${count}${extension}`
  return free
}
