/** The question that is asked when the application is closed over running work. */
import type { CloseAnswerPayload, CloseAskPayload, InFlightWorkItem } from '../lifecycle.ts'
import { push, send, withOptions, type IpcRow } from '../rows.ts'

/**
 * Carries a conversation made of one-way messages: no row here is an `invoke`, so
 * `lifecycle:askClose` gets no return value and the user's decision travels back separately as
 * `lifecycle:answerClose`. Reported work is a whole list, not a single item.
 */
export const lifecycleRows = {
  'lifecycle:reportWork': withOptions(send<[work: InFlightWorkItem[]]>(), { member: 'reportInFlightWork', flat: true }),
  'lifecycle:requestClose': withOptions(send<[]>(), { member: 'requestAppClose', flat: true }),
  'lifecycle:askClose': push<CloseAskPayload>(),
  'lifecycle:closeQuestionChanged': push<CloseAskPayload>(),
  'lifecycle:holdSchedules': push<boolean>(),
  'lifecycle:bridgeReady': send<[]>(),
  'lifecycle:answerClose': send<[payload: CloseAnswerPayload]>(),
} satisfies Record<string, IpcRow>
