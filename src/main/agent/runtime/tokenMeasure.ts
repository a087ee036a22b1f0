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
/** Digits, and the scripts that write no blanks. */
const DENSE = /[\p{Nd}\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Thai}]+/gu

export function createTokenMeasure() {
  let ratio = 1
  /** Tokens of the instructions and the tools, which no summary shortens. */
  let fixed = 0
  let newest = 0

  return {
    learn({ systemPrompt, tools, messages }: Context, tokens: number): void {
      if (tokens <= 0) return
      const own = weigh([systemPrompt, tools])
      ratio = tokens / (own + weigh(messages.map(contentOf)))
      fixed = own * ratio
      newest = tokens
    },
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

function weigh(value: unknown): number {
  if (typeof value === 'string') {
    const others = value.replace(DENSE, '').length
    return value.length - others + others / LETTERS_IN_TOKEN
  }
  if (Array.isArray(value)) return value.reduce<number>((sum, part) => sum + weigh(part), 0)
  if (!isRecord(value)) return 0
  return value.type === 'image' ? PICTURE : weigh(Object.values(value))
}
