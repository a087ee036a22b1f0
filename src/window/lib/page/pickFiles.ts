import type { OpenDialogOptions } from '../../../common/types/rows.ts'

/** The system's dialog takes a moment to appear, and who presses again meanwhile wants one. */
let isPicking = false

/** The paths of the files or folders that the user chooses, if any. */
export async function pickFiles(options: OpenDialogOptions): Promise<string[]> {
  if (isPicking) return []
  isPicking = true
  try {
    const { canceled, filePaths } = await hostApi.showOpenDialog(options)
    return canceled ? [] : filePaths
  } finally {
    isPicking = false
  }
}
