/** What a conversation's message list tells by itself. */
import { isRecord } from '../isRecord.ts'
import { textOf } from '../textOf.ts'

/**
 * Puts back the start of a thread that a view lost. Turns grow a thread at its end and a regenerate cuts it there, so a
 * list that begins inside the stored thread comes from a window that reloaded during a turn and holds only that turn.
 */
export function restoreMissingHistory<Message>(stored: Message[], live: Message[]): Message[] {
  const firstId = messageId(live[0])
  const position = firstId === undefined ? -1 : stored.findIndex((message) => messageId(message) === firstId)
  return position > 0 ? [...stored.slice(0, position), ...live] : live
}

/**
 * Puts an answer, the last of its turn's messages, behind its prompt in the thread as it is by now: the user may have
 * edited it since the turn began. Nothing when the prompt isn't the end of the thread any more.
 */
export function withAnswer<Message>(thread: Message[], turn: Message[]): Message[] | undefined {
  const [prompt, answer] = turn.slice(-2)
  const promptId = messageId(prompt)
  const isAtEnd = answer !== undefined && promptId !== undefined && messageId(thread.at(-1)) === promptId
  return isAtEnd ? [...thread, answer] : undefined
}

/** False for an answer that never got beyond its beginning: it is kept nowhere. */
export function saysSomething({ parts }: { parts: readonly { type: string }[] }): boolean {
  return parts.some(({ type }) => type !== 'step-start')
}

/** The title that a user or a summary gave the conversation; it lies on the first message. */
export function titleFromMessages(messages: readonly unknown[]): string | undefined {
  const first = messages[0]
  return isRecord(first) && isRecord(first.metadata) ? textOf(first.metadata.conversationTitle) : undefined
}

function messageId(message: unknown): unknown {
  return isRecord(message) ? message.id : undefined
}
