/**
 * What happens when a model's context is full. An answer tells it, and says so to the runtime, which summarises the
 * conversation and asks anew. A summary makes no room where a long text just before the newest prompt takes it, or a file that
 * the agent has written: so from then on the longest texts lose their middle, and a note there says so. The newest prompt
 * always goes along, and whole.
 */
import type { AssistantMessage, Context } from '@mariozechner/pi-ai'
import type { AgentSession, ExtensionFactory } from '@mariozechner/pi-coding-agent'
import { readRefusedLength } from '../../../common/lib/chat/refusedLength.ts'
import { withoutMiddle } from '../../../common/lib/withoutMiddle.ts'
import { weigh, type TokenMeasure } from './tokenMeasure.ts'
import { CUT_OFF } from './wholeCalls.ts'

type Message = AgentSession['messages'][number]

interface Conversation {
  measure: TokenMeasure
  /** Of the model, in tokens. */
  window(): number
  /** All that the session's file holds, also what is no longer sent to the model. */
  said(): Message[]
}

/** What of a conversation goes along from the request on that followed one without room. */
interface Cut {
  /** How often in a row its prompt had no room by then: the answer may be longer than what was said before. */
  times: number
  /** By weight, so that a text is cut alike each time: a local model reads on where a conversation begins as before. */
  longestText: number
  /** This one stays whole, and so does whatever came later. */
  prompt?: Message
  until: number
}

/** The runtime knows it by these words. */
const CONTEXT_FULL = 'This conversation exceeds the context window of the model.'
/** Servers keep some tokens for themselves. */
const FULL = 0.98
/** With less room than this for an answer, no piece of a file is worth writing. */
const PIECE = 1 / 8

/**
 * An answer that ended because the context was full would end there again and again, so it counts as refused. A call that
 * fills it even when there is more room is too long itself: it stays as it is, cut off, and the model hears once that it can
 * write a file in pieces.
 */
export function judgeStep(
  message: AssistantMessage,
  context: Context,
  contextWindow: number,
  measure: TokenMeasure,
): AssistantMessage {
  const { usage, stopReason, errorMessage } = message
  const refusal = refusalOf(message)
  const prompt = usage.input + usage.cacheRead
  const tokens = prompt + usage.output
  const isFilled = stopReason === 'length' && tokens >= contextWindow * FULL
  const wasFull = measure.isFull()
  measure.learn(context, refusal?.promptTokens ?? prompt, isFilled || refusal !== undefined)
  if (refusal) return failed(message, `${CONTEXT_FULL} (${errorMessage})`)
  const isLongCall = usage.output > contextWindow * PIECE && hasCall(message)
  const mayStay = wasFull && isLongCall && !JSON.stringify(context.messages.at(-1)).includes(CUT_OFF)
  if (!isFilled || mayStay) return message
  const needed = Math.max(tokens, contextWindow)
  return failed(message, `${CONTEXT_FULL} (The prompt has ${needed} tokens, the model takes at most ${contextWindow}.)`)
}

/** Absent: the answer failed for something else, or not at all. */
export function refusalOf({ stopReason, errorMessage = '' }: AssistantMessage) {
  return stopReason === 'error' ? readRefusedLength(errorMessage) : undefined
}

/** With the time of its end: one that began in the moment in which the conversation was shortened would count as older. */
export function failed(message: AssistantMessage, errorMessage: string): AssistantMessage {
  return { ...message, stopReason: 'error', errorMessage, timestamp: Date.now() }
}

export type ContextFit = ReturnType<typeof createContextFit>

/** Of the context. A summary that leaves so much room needs no cut, and holds what the agent has decided. */
const ROOMY = 1 / 4

export function createContextFit({ measure, window, said }: Conversation) {
  let cut: Cut | undefined

  const sizeOf = (messages: Message[]) => messages.reduce((size, message) => size + measure.of(message), 0)

  function nextCut(messages: Message[]): Cut | undefined {
    if (!measure.isFull()) return cut && { ...cut, times: 0 }
    const prompt = promptIn(messages)
    const times = cut && isSame(prompt, cut.prompt) ? cut.times + 1 : 1
    const next = { times, longestText: Infinity, prompt, until: messages.at(-1)?.timestamp ?? 0 }
    const free = window() - measure.fixed()
    const isSummarised = messages[0]?.role === 'compactionSummary'
    if (isSummarised && times === 1 && free - sizeOf(messages) > window() * ROOMY) return next
    // Half of what the prompt leaves free is for all that was said beside it, the other half for what comes next; then less.
    const others = messages.filter((message) => message !== prompt)
    const room = (free - sizeOf(prompt ? [prompt] : [])) / 2 ** times
    next.longestText = 0
    // A few words more or less make no difference.
    for (let step = window() / 2; step > 4; step /= 2) {
      next.longestText += step
      if (sizeOf(shorten(others, next)) > room) next.longestText -= step
    }
    return next
  }

  function shorten(messages: Message[], next: Cut | undefined): Message[] {
    if (!next) return messages
    const { longestText, prompt, until } = next
    return messages.map((message) =>
      (message.timestamp > until && !isCutOff(message)) || isSame(message, prompt)
        ? message
        : withTexts(message, (text) => {
            const weight = weigh(text)
            return weight > longestText ? withoutMiddle(text, (text.length * longestText) / weight) : text
          }),
    )
  }

  const extension: ExtensionFactory = (api) => {
    api.on('context', ({ messages }) => {
      const whole = sentOf(messages, said())
      cut = nextCut(whole)
      return { messages: shorten(whole, cut) }
    })
  }

  return {
    extension,
    /** Tokens of the request that these would make. */
    sizeOf(messages: Message[]): number {
      const whole = sentOf(messages, said())
      return Math.round(measure.fixed() + sizeOf(shorten(whole, nextCut(whole))))
    },
  }
}

/** Nothing of answers that failed, and no prompt that was too long, once another one follows it. */
function sentOf(messages: Message[], said: Message[]): Message[] {
  const refused = said.filter((_, index) => isRefusal(said[index + 1]))
  return withPromptOfTurn(messages, said)
    .filter((message) => message.role !== 'assistant' || message.stopReason !== 'error')
    .filter(
      (message, index, all) =>
        message.role !== 'user' ||
        all[index + 1]?.role !== 'user' ||
        !refused.some((prompt) => isSame(prompt, message)),
    )
}

const isRefusal = (message: Message | undefined) =>
  message?.role === 'assistant' && message.content.length === 0 && refusalOf(message)

/** A summary may reach into a turn: the steps after it still follow their prompt. */
function withPromptOfTurn(messages: Message[], said: Message[]): Message[] {
  const [summary, first, ...rest] = messages
  if (summary?.role !== 'compactionSummary' || first?.role === 'user') return messages
  const begun = first ? said.findIndex((message) => isSame(message, first)) : said.length
  const prompt = said.slice(0, begun).findLast(({ role }) => role === 'user')
  return prompt ? [summary, prompt, ...(first ? [first] : []), ...rest] : messages
}

const hasCall = ({ content }: AssistantMessage) => content.some(({ type }) => type === 'toolCall')

/** Its call didn't run, and is made again. */
const isCutOff = (message: Message) =>
  message.role === 'assistant' && message.stopReason === 'length' && hasCall(message)

const promptIn = (messages: Message[]) => messages.findLast(({ role }) => role === 'user')

function isSame(message: Message | undefined, other: Message | undefined): boolean {
  return message?.role === other?.role && message?.timestamp === other?.timestamp
}

const FILES = /(?=\n\n<(?:read|modified)-files>)/

function withTexts(message: Message, change: (text: string) => string): Message {
  switch (message.role) {
    case 'compactionSummary':
      // The runtime lists all files behind what was decided.
      return { ...message, summary: message.summary.split(FILES).map(change).join('') }
    case 'user':
      return typeof message.content === 'string'
        ? { ...message, content: change(message.content) }
        : { ...message, content: message.content.map(withText) }
    case 'toolResult':
      return { ...message, content: message.content.map(withText) }
    case 'assistant':
      return {
        ...message,
        content: message.content.map((part) =>
          part.type === 'toolCall' ? { ...part, arguments: withTextsWithin(part.arguments) } : withText(part),
        ),
      }
    default:
      return message
  }

  function withText<Part extends { type: string }>(part: Part): Part {
    return 'text' in part && typeof part.text === 'string' ? { ...part, text: change(part.text) } : part
  }

  function withTextsWithin(input: Record<string, unknown>): Record<string, unknown> {
    return JSON.parse(JSON.stringify(input), (_key, value: unknown) =>
      typeof value === 'string' ? change(value) : value,
    )
  }
}
