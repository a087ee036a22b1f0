/**
 * How many tokens a conversation has. The runtime counts four letters for one, which holds for English: of a table of numbers, or
 * of Chinese, each letter is one, and a conversation that was to be shortened stays as long as it was. The model's server tells
 * the true number with each answer and with each refusal, so every session measures by its newest one.
 */
import type { Context } from '@mariozechner/pi-ai'
import { isRecord } from '../../../common/lib/isRecord.ts'

export type TokenMeasure = ReturnType<typeof createTokenMeasure>

const LETTERS_IN_TOKEN = 4
const PICTURE = 1200
const MUCH = 8
/** Digits, and the scripts that write no blanks. */
const DENSE = /[\p{Nd}\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Thai}]+/gu

export function createTokenMeasure() {
  /** Of true tokens to counted ones. */
  let ratio = 1
  /** The same of the instructions and the tools, which are English where the messages may be tables. */
  let ownRatio: number | undefined
  /** Tokens of the instructions and the tools, which no summary shortens. */
  let fixed = 0
  let newest = 0
  let isFull = false
  let refused: number | undefined

  return {
    /** 0 where the server hasn't counted. */
    learn({ systemPrompt, tools, messages }: Context, tokens: number, wasTooLong: boolean): void {
      // The model reads the tools with all their braces and names.
      const own = weigh([systemPrompt, JSON.stringify(tools)])
      const said = weigh(messages.map(contentOf))
      if (tokens > 0) {
        const whole = tokens / (own + said)
        if (own > said * MUCH) ownRatio = whole
        ratio = Math.max(whole / MUCH, (tokens - own * (ownRatio ?? whole)) / said)
        newest = tokens
      }
      fixed = own * (ownRatio ?? ratio)
      isFull = wasTooLong
      if (wasTooLong && tokens === 0) refused = Math.min(refused ?? Infinity, fixed + said * ratio)
    },
    /** Whether the newest request was too long for the model, or left it no room to answer. */
    isFull: () => isFull,
    /** Tokens of the shortest request that was too long: some servers say no more of what they take. */
    refused: () => refused,
    /** Tokens of the newest request. */
    newest: () => newest,
    fixed: () => fixed,
    of: (message: object): number => weigh(contentOf(message)) * ratio,
  }
}

/** What the model reads of a message, however the runtime names it. */
function contentOf(message: object): unknown {
  const { content, summary, command, output }: Record<string, unknown> = { ...message }
  return [content, summary, command, output]
}

/** The model's own measure only changes the unit. */
export function weigh(value: unknown): number {
  if (typeof value === 'string') {
    const others = value.replace(DENSE, '').length
    return value.length - others + others / LETTERS_IN_TOKEN
  }
  if (Array.isArray(value)) return value.reduce<number>((sum, part) => sum + weigh(part), 0)
  if (!isRecord(value)) return 0
  return value.type === 'image' ? PICTURE : weigh(Object.values(value))
}
