/** What model servers refuse in words that help nobody, in ours: for chats and agents alike. */
import type { CodedText } from '../codedTexts.ts'
import { readRefusedLength } from './refusedLength.ts'

/** Providers rarely say beforehand which of their models can't call tools. "At most 128 tools" is something else. */
const HAS_NO_TOOLS = [
  /\b(?:support|supports|supported)[^.\d]{0,20} (?:tools?|tool use|tool calling|function calling)\b/i,
  /\b(?:tools?|tool choice|tool calling|function calling)[`'"]? (?:is|are) not (?:supported|enabled)/i,
  /tool choice requires/i,
]
const LOST_FORMAT = /output that does not match the expected .*format|unexpected empty grammar stack/i

/** Absent: the server's own words are the best there are. */
export function codedRefusal(words: string): CodedText | undefined {
  const { contextWindow: size, promptTokens: needed = 0 } = readRefusedLength(words) ?? {}
  if (size !== undefined && needed >= size) return { code: 'answer/too-long', values: { needed, size } }
  if (words.includes('image input is not supported')) return { code: 'answer/no-eyes' }
  if (words.includes('Jinja Exception')) return { code: 'answer/history-refused' }
  return LOST_FORMAT.test(words) ? { code: 'answer/format' } : undefined
}

/** Whether the model was refused because of its tools, whatever they are. */
export function refusesTools(words: string): boolean {
  return HAS_NO_TOOLS.some((pattern) => pattern.test(words))
}

/**
 * How much a provider's model takes is set where it runs, and a local one may have been trained for less than the user has chosen:
 * no setting helps then. `contextSize`: the chosen one, if there is one to choose.
 */
export function withoutVainAdvice(coded: CodedText, contextSize: number | undefined): CodedText {
  if (coded.code !== 'answer/too-long' || Number(coded.values?.size) >= (contextSize ?? Infinity)) return coded
  return { ...coded, code: 'answer/too-long-there' }
}
