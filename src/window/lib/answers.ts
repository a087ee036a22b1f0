/** Calls to the main process fail in two ways: they throw, or their answer says so. Here both become one. */
import { extractMessage } from '../../common/lib/appErrors.ts'
import { codedTextOf } from '../../common/lib/codedTextOf.ts'
import { isRecord } from '../../common/lib/isRecord.ts'
import type { IpcFail } from '../../common/types/rows.ts'

/** An answer in any case. */
export async function answerOf<Answer>(call: Promise<Answer>): Promise<Answer | IpcFail> {
  try {
    return await call
  } catch (failure) {
    const coded = codedTextOf(failure)
    return { success: false, error: extractMessage(failure), ...(coded && { coded }) }
  }
}

/** Throws what the answer reports as a failure, in its own words if it has any. */
export function demandSuccess<Answer>(answer: Answer, otherwise: string): Exclude<Answer, IpcFail> {
  if (isRecord(answer) && answer.success === false) {
    const coded = codedTextOf(answer)
    throw Object.assign(new Error(String(answer.error || otherwise)), coded && { coded })
  }
  return answer as Exclude<Answer, IpcFail>
}
