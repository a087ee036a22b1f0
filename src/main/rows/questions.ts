/** A page says that a question has reached it; the answers come under the names of whoever asked. */
import type { questionsRows } from '../../common/types/rows/questions.ts'
import type { SendHandlers } from '../kernel/wire/ipc.ts'

export function buildQuestionsSendRegistry(deps: {
  heard(requestId: string): void
}): SendHandlers<typeof questionsRows> {
  return { 'questions:heard': (_context, requestId) => deps.heard(requestId) }
}
