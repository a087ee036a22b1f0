/**
 * How much a model takes, and how much it writes in one answer, as its server tells it: few say so beforehand, but each does
 * when it refuses a request, in words of its own.
 */

interface RefusedLength {
  /** In tokens, for the conversation and its answer together. */
  contextWindow?: number
  /** Of the refused conversation alone: where that is less, it might fit with a shorter answer. */
  promptTokens?: number
}

const WITH_SIZE = [
  /maximum (?:context|prompt) length (?:is|of) (\d+)/i,
  /(\d+) maximum context length/i,
  /context (?:size|length|window)(?: of| is)? \(?(\d+) tokens/i,
  /maximum number of tokens allowed \(?(\d+)/i,
  /the model takes at most (\d+)/i,
  /prompt is too long: \d+ tokens > (\d+)/i,
  /exceed context limit: \d+ \+ \d+ > (\d+)/i,
  /`max_new_tokens` must be <= (\d+)/i,
  /model token limit: (\d+)/i,
  /token count of \d+ exceeds the limit of (\d+)/i,
  // Never let through, however long one waits: it asks for more than a whole minute's tokens.
  /request too large.*?\blimit (\d+), requested \d+/is,
]
const WITHOUT_SIZE =
  /context_length_exceeded|prompt (?:is )?too long|reduce the length of|exceeds the (?:available )?context|greater than the context length|context window exceeds/i
const PROMPT = [
  /request \((\d+) tokens\)/,
  /prompt (?:has|contains) (\d+) tokens/i,
  /prompt is too long: (\d+) tokens/i,
  /\((\d+) (?:in the messages|of text input)/i,
  /has (\d+) input tokens/i,
  /exceed context limit: (\d+) \+/i,
  /given: (\d+) `inputs`/i,
]

/** Absent: the request was refused for something else. */
export function readRefusedLength(refusal: string): RefusedLength | undefined {
  const contextWindow = firstNumber(WITH_SIZE, refusal)
  if (contextWindow === undefined) return WITHOUT_SIZE.test(refusal) ? {} : undefined
  const promptTokens = firstNumber(PROMPT, refusal)
  return { contextWindow, ...(promptTokens !== undefined && { promptTokens }) }
}

const ANSWER_LENGTH = /max_?(?:(?:completion|output|new)_?)?tokens/i
const LEAST_ANSWER = 256

/** The longest answer that may be asked for, when that many tokens were too many. */
export function readAllowedAnswer(refusal: string, asked: number): number | undefined {
  if (!ANSWER_LENGTH.test(refusal)) return undefined
  // What else has a number, such as the model's name, is hardly between the two.
  const named = refusal.matchAll(/(?<![\w.-])(\d+)(?![\w-]|\.\d)( \(exclusive\))?/g)
  const fitting = [...named]
    .map(([, number, isBeyond]) => Number(number) - (isBeyond ? 1 : 0))
    .filter((number) => number < asked && number >= LEAST_ANSWER)
  return fitting.length > 0 ? Math.max(...fitting) : undefined
}

function firstNumber(patterns: RegExp[], text: string): number | undefined {
  for (const pattern of patterns) {
    const found = pattern.exec(text)
    if (found) return Number(found[1])
  }
  return undefined
}
