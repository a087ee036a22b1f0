/** Questions that only the window can put to the user. It forgets one when the turn behind it has ended. */
import { randomUUID } from 'node:crypto'
import type { PermissionsPromptBody } from '../../common/types/permissions.ts'
import type { EventBus } from '../kernel/events/eventBus.ts'
import type { Questions } from '../kernel/window/questions.ts'

interface PromptOptions {
  /** The conversation whose turn the question holds up. */
  conversationKey?: string
  /** Fires when nobody waits for the answer any more. */
  signal?: AbortSignal
  onProgress?(): void
  /** The user has answered; what they agreed to may still be going on. */
  onAnswered?(): void
}

export type PermissionPrompts = ReturnType<typeof createPermissionPrompts>

export function createPermissionPrompts(
  questions: Pick<Questions, 'ask'>,
  { tellWindow }: Pick<EventBus, 'tellWindow'>,
) {
  return async function requestPermissionsPrompt(
    body: PermissionsPromptBody,
    { conversationKey, signal, onProgress, onAnswered }: PromptOptions = {},
  ): Promise<unknown> {
    const requestId = randomUUID()
    const prompt = { ...body, ...(conversationKey !== undefined && { conversationKey }) }
    const drop = () => tellWindow('permissions:prompt', { kind: 'drop', requestId })
    const answer = questions.ask('permissions:prompt', prompt, {
      signal,
      requestId,
      onNews: (news) => ('answered' in news ? onAnswered?.() : onProgress?.()),
    })
    signal?.addEventListener('abort', drop)
    return answer.finally(() => signal?.removeEventListener('abort', drop))
  }
}
