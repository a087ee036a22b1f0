/** What a conversation's message list tells by itself. */
import type { ZmbxUiMessage } from '../../types/message.ts'
import { isRecord } from '../isRecord.ts'
import { textOf } from '../textOf.ts'

/** Begins what stands for a recording in place of words: a file's name, or that there was none. */
export const RECORDING = '🎤 '
const LONGEST_NAME = 50

/**
 * Puts back the start of a thread that a view lost. Turns grow a thread at its end and a regenerate cuts it there, so a
 * list that begins inside the stored thread comes from a window that reloaded during a turn and holds only that turn.
 */
export function restoreMissingHistory<Message>(stored: Message[], live: Message[]): Message[] {
  const position = positionOf(live[0], stored)
  return position > 0 ? [...stored.slice(0, position), ...live] : live
}

/** A prompt that is asked again, the last of its turn's messages, keeps its old answer until there is a new one. */
export function withOldAnswer<Message>(stored: Message[], turn: Message[]): Message[] {
  const position = positionOf(turn.at(-1), stored)
  return position < 0 ? turn : [...turn, ...stored.slice(position + 1)]
}

/**
 * Puts an answer, the last of its turn's messages, behind its prompt in the thread as it is by now: the user may have
 * edited it since the turn began. An old answer goes for it, though not for mere thoughts. Nothing when the prompt isn't
 * there any more.
 */
export function withAnswer<Message>(thread: Message[], turn: Message[]): Message[] | undefined {
  const [prompt, answer] = turn.slice(-2)
  const position = positionOf(prompt, thread)
  if (answer === undefined || position < 0) return undefined
  const hasOldAnswer = position < thread.length - 1
  return hasOldAnswer && onlyThinks(answer) ? thread : [...thread.slice(0, position + 1), answer]
}

/** False for an answer that never got beyond its beginning: it is kept nowhere. */
export function saysSomething({ parts }: { parts: readonly { type: string }[] }): boolean {
  return parts.some(({ type }) => type !== 'step-start')
}

/** True for an answer that has nothing to show yet that could take an older one's place. */
export function onlyThinks(message: unknown): boolean {
  if (!isRecord(message) || message.role !== 'assistant' || !Array.isArray(message.parts)) return false
  return message.parts.every((part) => isRecord(part) && (part.type === 'reasoning' || part.type === 'step-start'))
}

/** The title that a user or a summary gave the conversation; it lies on the first message. */
export function titleFromMessages(messages: readonly unknown[]): string | undefined {
  const first = messages[0]
  return isRecord(first) && isRecord(first.metadata) ? textOf(first.metadata.conversationTitle) : undefined
}

/** How lists call the conversation: by its title, else by how it began. Nothing when it has no words. */
export function conversationName(messages: readonly ZmbxUiMessage[]): string | undefined {
  const [first, answer] = messages
  const opening = wordsOf(first)
  // A recording is known by what was said.
  const words = opening.startsWith(RECORDING) ? wordsOf(answer) || opening.slice(RECORDING.length) : opening
  return titleFromMessages(messages) ?? (words.slice(0, LONGEST_NAME) || undefined)
}

export function wordsOf(message: ZmbxUiMessage | undefined): string {
  const parts = message?.parts ?? []
  return parts
    .flatMap((part) => (part.type === 'text' ? [part.text] : []))
    .join(' ')
    .trim()
}

function positionOf(wanted: unknown, thread: unknown[]): number {
  const id = messageId(wanted)
  return id === undefined ? -1 : thread.findIndex((message) => messageId(message) === id)
}

function messageId(message: unknown): unknown {
  return isRecord(message) ? message.id : undefined
}
