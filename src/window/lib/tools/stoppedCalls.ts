/** Calls that ended because their user stopped the turn. That's no failure, though models are told of it as one. */
import { ORPHAN_ERROR_TEXT } from '../../../common/lib/chat/messageRepair.ts'

/** What such a call keeps; the last two come from the agents' own tools. */
const ENDED_WITH_TURN = [ORPHAN_ERROR_TEXT, 'Operation aborted', 'Command aborted']

export function wasStopped({ state, errorText }: { state: string; errorText?: string }): boolean {
  return state === 'output-error' && ENDED_WITH_TURN.some((text) => errorText?.endsWith(text))
}
