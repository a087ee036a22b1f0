import { extractMessage } from '../../common/lib/appErrors.ts'
import type { IpcFail } from '../../common/types/rows.ts'

/** What the main process answers. A call that fails is an answer, too, so callers know one kind of failure. */
export async function answerOf<Answer>(call: Promise<Answer>): Promise<Answer | IpcFail> {
  try {
    return await call
  } catch (failure) {
    return { success: false, error: extractMessage(failure) }
  }
}
