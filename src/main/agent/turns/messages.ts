/** What the messages of a runtime session say about the turn that has just run. */
import type { AgentSession } from '@mariozechner/pi-coding-agent'
import { codedRefusal, refusesTools, withoutVainAdvice } from '../../../common/lib/chat/refusals.ts'
import { failure } from '../../../common/lib/codedTexts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { textIn } from '../runtime/textIn.ts'

type Message = AgentSession['messages'][number]
export type AssistantMessage = Extract<Message, { role: 'assistant' }>

const LONGEST_ERROR = 1000
const NO_REASON = 'The model call failed without a reason.'

/** The last text that the model wrote since the newest prompt. */
export function finalReply(messages: readonly Message[]): string | undefined {
  for (const message of messages.toReversed()) {
    if (message.role === 'user') return undefined
    const text = message.role === 'assistant' ? textIn(message.content).trim() : ''
    if (text) return text
  }
  return undefined
}

/** The model ended with neither a word nor a tool call. */
export function hasStalled(messages: readonly Message[]): boolean {
  const last = messages.at(-1)
  if (last?.role !== 'assistant') return false
  return !last.content.some((part) => part.type === 'toolCall') && textIn(last.content).trim() === ''
}

/** In the words of a chat that gets the same answer. `contextSize`: the one that the user has chosen, where that can be done. */
export function modelFailure(error: string | undefined, contextSize: number | undefined): Error {
  if (error && refusesTools(error)) return failure('answer/no-tools')
  const coded = error && codedRefusal(error)
  if (!coded) return new Error(readableModelError(error))
  const { code, values } = withoutVainAdvice(coded, contextSize)
  return failure(code, values)
}

/** Providers often send a whole JSON body; what it says is in there. */
function readableModelError(error: string | undefined): string {
  // The client puts the status right before the words.
  const text = error?.trim().replace(/^(\d{3}) (?=[^{])/, '$1: ')
  if (!text) return NO_REASON
  const start = text.indexOf('{')
  const message = start < 0 ? undefined : messageIn(text.slice(start))
  if (message === undefined) return text.length > LONGEST_ERROR ? `${text.slice(0, LONGEST_ERROR)}…` : text
  const prefix = text
    .slice(0, start)
    .replace(/[\s:]+$/, '')
    .trim()
  return prefix ? `${prefix}: ${message}` : message
}

function messageIn(json: string): string | undefined {
  try {
    const body: unknown = JSON.parse(json)
    if (!isRecord(body)) return undefined
    const message = isRecord(body.error) ? body.error.message : body.message
    return typeof message === 'string' && message ? message : undefined
  } catch {
    return undefined
  }
}
