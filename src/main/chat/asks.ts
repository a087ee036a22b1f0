/**
 * What tools ask the window. They run in this process, but the speech engines, the confirmation card, the live settings
 * and the 3D renderer live in the window.
 */
import type { ChatAskBody, ChatAskPhase, ChatAskResults } from '../../common/types/asks.ts'
import type { Orchestrator } from '../kernel/orchestrator/orchestrator.ts'
import type { UserWaits } from '../kernel/orchestrator/userWaits.ts'
import type { Questions } from '../kernel/window/questions.ts'

export interface ChatAskOptions {
  onPhase?(phase: ChatAskPhase): void
  abortSignal?: AbortSignal
  /** A conversation's key or an agent session's id. */
  conversationKey?: string
}

export type AskRenderer = ReturnType<typeof createChatAsks>

export function createChatAsks(
  questions: Pick<Questions, 'ask'>,
  { whileRendererAnswers, withoutModel }: Pick<UserWaits, 'whileRendererAnswers'> & Pick<Orchestrator, 'withoutModel'>,
) {
  return function askRenderer<Kind extends ChatAskBody['kind']>(
    body: Extract<ChatAskBody, { kind: Kind }>,
    { onPhase, abortSignal, conversationKey }: ChatAskOptions = {},
  ): Promise<ChatAskResults[Kind]> {
    const ask = async () => {
      const answer = await questions.ask('chat:ask', body, {
        signal: abortSignal,
        onNews: (news) => 'phase' in news && news.phase && onPhase?.(news.phase),
      })
      // The window answers each kind with the result that belongs to it.
      return answer as ChatAskResults[Kind]
    }
    // What the window asks its user meanwhile pauses that conversation's turn. Writing down a recording may take an hour.
    return whileRendererAnswers(conversationKey, () =>
      conversationKey === undefined ? ask() : withoutModel(conversationKey, ask),
    )
  }
}
