/** How a tool call has ended, as a person sees it: its state alone says only whether the tool gave an answer. */
import { ORPHAN_ERROR_TEXT } from '../../../common/lib/chat/messageRepair.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'

export interface EndedCall {
  state: string
  output?: unknown
  errorText?: string
}

/** What a call keeps that was stopped with its turn; the last two come from the agents' own tools. */
const ENDED_WITH_TURN = [ORPHAN_ERROR_TEXT, 'Operation aborted', 'Command aborted']

/** By the user, which is no failure, though models are told of it as one. */
export function wasStopped({ state, errorText }: Omit<EndedCall, 'output'>): boolean {
  return state === 'output-error' && ENDED_WITH_TURN.some((text) => errorText?.endsWith(text))
}

/** The model client's words, with a list of names that only models need, and those of the agents' runtime. */
const UNKNOWN_TOOL = /tried to call unavailable tool|^Tool \S* not found$/

/** The model has made the tool up. */
export function asksForUnknownTool({ state, errorText }: Omit<EndedCall, 'output'>): boolean {
  return state === 'output-error' && UNKNOWN_TOOL.test(errorText ?? '')
}

/** Also one that answered so, for the model to read. */
export function hasFailed(call: EndedCall): boolean {
  const { state, output } = call
  if (state !== 'output-available' || !isRecord(output)) return state === 'output-error' && !wasStopped(call)
  return output.ok === false || (isRecord(output.details) && output.details.failed === true)
}
