/** What all questions of the main process to the window have in common. */
import { send, type IpcRow } from '../rows.ts'

export const questionsRows = {
  /** The page takes care of the question: it needn't be asked again. */
  'questions:heard': send<[requestId: string]>(),
} satisfies Record<string, IpcRow>
