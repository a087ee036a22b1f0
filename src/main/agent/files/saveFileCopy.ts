import { copyFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { SaveDialogOptions, SaveDialogResult } from '../../../common/types/rows.ts'
import { documentsFolder } from '../../kernel/files/documentsFolder.ts'

/** Asks where a copy of the file shall go. A dialog that is closed is an answer, too. */
export async function saveFileCopy(
  path: string,
  showSaveDialog: (options: SaveDialogOptions) => Promise<SaveDialogResult>,
) {
  const { canceled, filePath } = await showSaveDialog({ defaultPath: join(documentsFolder(), basename(path)) })
  if (!canceled && filePath) await copyFile(path, filePath)
}
