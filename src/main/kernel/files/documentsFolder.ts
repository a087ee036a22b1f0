import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { tryTo } from '../../../common/lib/tryTo.ts'
import { findWindowsDocuments } from '../../../shell/win32/documentsFolder.ts'

let onWindows: string | undefined

/** The folder in which the user looks for documents. */
export function documentsFolder(): string {
  if (process.platform !== 'win32') return ownDocumentsFolder()
  return (onWindows ??= tryTo(findWindowsDocuments) ?? ownDocumentsFolder())
}

/**
 * Where the application keeps what belongs to the user: on Windows always here, though the Explorer may call another folder
 * "Documents" tomorrow. Linux desktops let the user choose the folder and name it in their language.
 */
export function ownDocumentsFolder(): string {
  const { env } = process
  if (process.platform === 'win32') return join(env.USERPROFILE || homedir(), 'Documents')
  const home = env.HOME || homedir()
  // Not every desktop has the file.
  const choices = tryTo(() =>
    readFileSync(join(env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs'), 'utf8'),
  )
  const chosen = /^XDG_DOCUMENTS_DIR="(.+)"/m.exec(choices ?? '')?.[1]?.replace('$HOME', home)
  return chosen?.startsWith('/') ? chosen : join(home, 'Documents')
}
