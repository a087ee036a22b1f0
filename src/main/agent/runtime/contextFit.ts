/**
 * A summary makes no room where a long text just before the newest prompt takes it, or a file that the agent has written. So
 * once a conversation was too long for its model, the longest texts lose their middle, and a note there says so. The newest
 * prompt always goes along, and whole.
 */
import type { AgentSession, ExtensionFactory } from '@mariozechner/pi-coding-agent'
import { withoutMiddle } from '../../../common/lib/withoutMiddle.ts'
import { weigh, type TokenMeasure } from './tokenMeasure.ts'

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
  /** This one, and whatever came later, stays whole. */
  prompt?: Message
  until: number
}

export type ContextFit = ReturnType<typeof createContextFit>

/** Of the context. A summary that leaves so much room needs no cut, and holds what the agent has decided. */
const ROOMY = 3 / 4

export function createContextFit({ measure, window, said }: Conversation) {
  let cut: Cut | undefined

  const tokensOf = (messages: Message[]) => sum(messages.map(measure.of))

  function nextCut(messages: Message[]): Cut | undefined {
    if (!measure.isFull()) return cut && { ...cut, times: 0 }
    const prompt = promptIn(messages)
    const times = cut && isSame(prompt, cut.prompt) ? cut.times + 1 : 1
    return { times, longestText: longestTextIn(messages, times), prompt, until: Date.now() }
  }

  /** Half of what the prompt leaves free is for all that was said beside it, the other half for what comes next; then less. */
  function longestTextIn(messages: Message[], times: number): number {
    const all = measure.fixed() + tokensOf(messages)
    if (times === 1 && messages[0]?.role === 'compactionSummary' && all < window() * ROOMY) return Infinity
    const prompt = promptIn(messages)
    const others = messages.filter((message) => message !== prompt)
    const weights: number[] = []
    for (const message of others) {
      withTexts(message, (text) => {
        weights.push(weigh(text))
        return text
      })
    }
    const pictures = tokensOf(others) - sum(weights) * measure.ratio()
    const free = window() - all + tokensOf(others)
    return longestFitting(weights, (free / 2 ** times - pictures) / measure.ratio())
  }

  function shorten(messages: Message[], next: Cut | undefined): Message[] {
    if (!next) return messages
    const { longestText, prompt, until } = next
    return messages.map((message) =>
      message.timestamp > until || isSame(message, prompt)
        ? message
        : withTexts(message, (text) => {
            const weight = weigh(text)
            return weight > longestText ? withoutMiddle(text, (text.length * longestText) / weight) : text
          }),
    )
  }

  const extension: ExtensionFactory = (api) => {
    api.on('context', ({ messages }) => {
      const whole = withPromptOfTurn(messages, said())
      cut = nextCut(whole)
      return { messages: shorten(whole, cut) }
    })
  }

  return {
    extension,
    /** Tokens of the request that these would make. */
    sizeOf(messages: Message[]): number {
      const whole = withPromptOfTurn(messages, said())
      return Math.round(measure.fixed() + tokensOf(shorten(whole, nextCut(whole))))
    },
  }
}

/** A summary may reach into a turn: the steps after it still follow their prompt. */
function withPromptOfTurn(messages: Message[], said: Message[]): Message[] {
  const [summary, first, ...rest] = messages
  if (summary?.role !== 'compactionSummary' || first?.role === 'user') return messages
  const begun = first ? said.findIndex((message) => isSame(message, first)) : said.length
  const prompt = said.slice(0, begun).findLast(({ role }) => role === 'user')
  return prompt ? [summary, prompt, ...(first ? [first] : []), ...rest] : messages
}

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

/** The length to which texts have to be cut, for all of them to have room together. */
function longestFitting(sizes: number[], room: number): number {
  let left = room
  for (const [at, size] of sizes.toSorted((one, other) => one - other).entries()) {
    const share = left / (sizes.length - at)
    if (size > share) return Math.max(0, share)
    left -= size
  }
  return Infinity
}

const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0)
