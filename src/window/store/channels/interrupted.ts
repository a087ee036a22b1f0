/**
 * The answer that is being written to a channel, and the questions that wait for theirs, for the page that comes after this one, but
 * not for the next start.
 */
import { z } from 'zod'
import { channelKinds, type ChannelKind, type HomeAgentInboundMessage } from '../../../common/types/homeAgent.ts'
import { InboundMetaSchema } from '../../lib/channels/adapter.ts'
import type { PictureUnderWay } from './imageRequests.ts'

/** With the picture that is being made for it. */
export interface WaitingMessage extends HomeAgentInboundMessage {
  picture?: PictureUnderWay
}

const KEY = 'homeAgent.answering'
const waitingKey = (kind: ChannelKind) => `homeAgent.waiting.${kind}`
const InterruptibleSchema = z.object({
  kind: z.enum(channelKinds),
  meta: InboundMetaSchema.optional(),
  /** Of the conversation. */
  key: z.string(),
  /** The answer before it. */
  before: z.string(),
})
type Interruptible = z.infer<typeof InterruptibleSchema>

/** Answers what takes the note back, unless the next answer has left its own by then. */
export function noteInterruptible(answer: Interruptible): () => void {
  const note = JSON.stringify(answer)
  sessionStorage.setItem(KEY, note)
  return () => void (sessionStorage.getItem(KEY) === note && sessionStorage.removeItem(KEY))
}

/** It stays until the answer has ended: this page may be loaded anew, too. */
export function readInterrupted(): Interruptible | undefined {
  const note = sessionStorage.getItem(KEY)
  return note === null ? undefined : InterruptibleSchema.safeParse(JSON.parse(note)).data
}

export function keepWaiting(kind: ChannelKind, messages: WaitingMessage[]): void {
  if (messages.length === 0) return
  try {
    sessionStorage.setItem(waitingKey(kind), JSON.stringify(messages))
  } catch {
    // Pictures may be too large for it. Whoever sent them hears that they are lost.
  }
}

export function takeWaiting(kind: ChannelKind): WaitingMessage[] {
  const messages = sessionStorage.getItem(waitingKey(kind)) ?? '[]'
  sessionStorage.removeItem(waitingKey(kind))
  return JSON.parse(messages) as WaitingMessage[]
}
