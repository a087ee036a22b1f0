/**
 * A summary makes no room where a long text just before the newest prompt takes it, or a file that the agent has written. So
 * once a conversation was too long for its model, the longest texts lose their middle, and a note there says so. The newest
 * prompt always goes along, and whole.
 */
import type { AgentSession, ExtensionFactory } from '@mariozechner/pi-coding-agent'
import { withoutMiddle } from '../../../common/lib/withoutMiddle.ts'
import type { TokenMeasure } from './tokenMeasure.ts'

type Message = AgentSession['messages'][number]

interface Conversation {
  measure: TokenMeasure
  /** Of the model, in tokens. */
  window(): number
  /** All that the session's file holds, also what is no longer sent to the model. */
  said(): Message[]
}

interface Cut {
  /** In tokens. */
  longestText: number
  /** The prompt of that time, and whatever came later, stay whole. */
  prompt?: Message
  until: number
}

export type ContextFit = ReturnType<typeof createContextFit>

export function createContextFit({ measure, window, said }: Conversation) {
  let cut: Cut | undefined
  /** How often in a row this prompt had no room: its answer may be longer than what was said before. */
  let timesFull = 0

  const tokensOf = (messages: Message[]) => sum(messages.map(measure.of))
  const tokensIn = (text: string) => measure.of({ content: text })

  /** Half of what the prompt leaves free is for all that was said beside it, the other half for what comes next; then less. */
  function cutFor(messages: Message[], times: number): Cut {
    const prompt = promptIn(messages)
    const others = messages.filter((message) => message !== prompt)
    const texts: number[] = []
    for (const message of others) {
      withTexts(message, (text) => {
        texts.push(tokensIn(text))
        return text
      })
    }
    const free = window() - measure.fixed() - tokensOf(prompt ? [prompt] : [])
    const pictures = tokensOf(others) - sum(texts)
    return { longestText: longestFitting(texts, free / 2 ** times - pictures), prompt, until: Date.now() }
  }

  function shorten(messages: Message[], { longestText, prompt, until }: Cut): Message[] {
    return messages.map((message) =>
      message.timestamp > until || isSame(message, prompt)
        ? message
        : withTexts(message, (text) => {
            const tokens = tokensIn(text)
            return tokens > longestText ? withoutMiddle(text, (text.length * longestText) / tokens) : text
          }),
    )
  }

  const extension: ExtensionFactory = (api) => {
    api.on('context', ({ messages }) => {
      const whole = withPromptOfTurn(messages, said())
      if (!measure.isFull() || !isSame(promptIn(whole), cut?.prompt)) timesFull = 0
      if (measure.isFull()) timesFull += 1
      if (timesFull > 0) cut = cutFor(whole, timesFull)
      return { messages: cut ? shorten(whole, cut) : whole }
    })
  }

  return {
    extension,
    /** Tokens of the request that these would make. */
    sizeOf(messages: Message[]): number {
      const whole = withPromptOfTurn(messages, said())
      const next = measure.isFull() ? cutFor(whole, timesFull + 1) : cut
      return Math.round(measure.fixed() + tokensOf(next ? shorten(whole, next) : whole))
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

function withTexts(message: Message, change: (text: string) => string): Message {
  switch (message.role) {
    case 'compactionSummary':
      return { ...message, summary: change(message.summary) }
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
