/**
 * Servers that speak one protocol refuse different parts of the same request: some newer models want the limit of the
 * answer under another name and no temperature, some providers can't read back what a model thought before it called a
 * tool. The refusal says what it is about, so the request is sent again as the server wants it.
 */
import { refusesTools } from '../../../common/lib/chat/refusals.ts'
import { readAllowedAnswer, readRefusedLength } from '../../../common/lib/chat/refusedLength.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { LearnedModel } from './learnedModels.ts'
import type { Reply, Send } from './refusal.ts'

type Body = Record<string, unknown>

export interface Mend {
  isWanted(refusal: string): boolean
  apply(body: Body): Body
  /** Only when no other fits. */
  isLastResort?: true
  /** The refusal was about this conversation, or about how the server runs just now: the next turn tries anew. */
  isForTurn?: true
}

const REFUSAL = /unsupported|unrecognized|unknown|deprecated|forbidden|not (?:supported|permitted)/i
const NO_EYES =
  /unknown variant `image_url`|value must be a string|image input|image_url is only supported|not support images?\b/i

/** How providers say that their filter has refused a prompt. */
const FLAGGED = /content_filter|content management policy|input was flagged|content_policy/i
/** An answer of fewer tokens is none. */
const LEAST_ROOM = 256

const withoutTools: Mend = {
  isWanted: refusesTools,
  apply: ({ tools: _tools, tool_choice: _choice, ...body }) => body,
  isForTurn: true,
}

const mends: Mend[] = [
  whenRefused('max_tokens', ({ max_tokens: limit, ...rest }) => ({ ...rest, max_completion_tokens: limit })),
  whenRefused('temperature', without('temperature')),
  whenRefused('stream_options', without('stream_options')),
  whenRefused('tool_choice', without('tool_choice')),
  whenRefused('reasoning_content', (body) =>
    withMessages(body, (messages) => messages.map(without('reasoning_content'))),
  ),
  withoutTools,
  {
    isWanted: (refusal) => /not support '(?:system|developer)'|developer instruction is not enabled/i.test(refusal),
    apply: (body) => withMessages(body, instructAsUser),
  },
  {
    isWanted: (refusal) => /a-z, A-Z, 0-9, with a length of 9|alphanumeric strings with length 9/.test(refusal),
    apply: (body) => withMessages(body, renameCalls),
  },
  {
    isWanted: (refusal) => NO_EYES.test(refusal),
    apply: (body) => withMessages(body, dropOtherPictures),
  },
  {
    isWanted: (refusal) => /role 'user' after role 'tool'|roles must alternate/.test(refusal),
    apply: (body) => withMessages(body, answerTools),
  },
  {
    // The templates of many local models know the user and the model, in turn, and nobody else.
    isWanted: (refusal) => refusal.includes('Jinja Exception'),
    apply: (body) => withMessages(body, tellAsConversation),
    isLastResort: true,
    isForTurn: true,
  },
]

/**
 * Remembers what was refused: for the further requests of a turn, and what the model never takes for all to come. `needsTools`:
 * whoever asks can do nothing without them, and has to hear of it.
 */
export function createSettingsMender(
  { mends: lasting, limits }: Pick<LearnedModel, 'mends' | 'limits'>,
  { needsTools = false } = {},
) {
  const possible = needsTools ? mends.filter((mend) => mend !== withoutTools) : mends
  const wanted = new Set(lasting)
  /** What this conversation leaves of the context. */
  let room = Infinity

  return async function sendMended(body: string, send: Send): Promise<Reply> {
    const longest = Math.min(room, limits.answer ?? Infinity)
    const reply = await send(wanted.size > 0 || longest < Infinity ? applyAll(wanted, longest, body) : body)
    if (!reply.refusal) return reply
    const { words, sent } = reply.refusal
    const fitting = possible.filter((mend) => !wanted.has(mend) && mend.isWanted(words))
    if (fitting.length === 0) return learnLength(words, sent) ? sendMended(body, send) : reply
    const better = fitting.filter(({ isLastResort }) => !isLastResort)
    for (const mend of better.length > 0 ? better : fitting) {
      wanted.add(mend)
      if (!mend.isForTurn) lasting.add(mend)
    }
    return sendMended(body, send)
  }

  /** Answers whether the request may fit with a shorter answer. */
  function learnLength(refusal: string, sent: string): boolean {
    const tooLong = readRefusedLength(refusal)
    const { max_tokens: limit, max_completion_tokens: newLimit = limit } = JSON.parse(sent)
    const asked = typeof newLimit === 'number' ? newLimit : 0
    if (!tooLong) {
      const allowed = readAllowedAnswer(refusal, asked)
      limits.answer = allowed ?? limits.answer
      return allowed !== undefined
    }
    const { contextWindow, promptTokens } = tooLong
    limits.contextWindow = contextWindow ?? limits.contextWindow
    if (contextWindow === undefined || promptTokens === undefined) return false
    const left = contextWindow - promptTokens
    if (left < LEAST_ROOM || left >= asked) return false
    room = left
    return true
  }
}

/** Whether the prompt itself is what the model won't have. */
export function refusesPrompt(refusal: string): boolean {
  return NO_EYES.test(refusal) || readRefusedLength(refusal) !== undefined || FLAGGED.test(refusal)
}

function applyAll(wanted: ReadonlySet<Mend>, longestAnswer: number, body: string): string {
  const inOrder = mends.filter((mend) => wanted.has(mend))
  const request = inOrder.reduce<Body>((mended, mend) => mend.apply(mended), JSON.parse(body))
  for (const name of ['max_tokens', 'max_completion_tokens']) {
    const asked = request[name]
    if (typeof asked === 'number') request[name] = Math.min(asked, longestAnswer)
  }
  return JSON.stringify(request)
}

/**
 * A name ends with a quotation mark in every such refusal, or its value follows; what the user has written about it mostly has
 * neither.
 */
function whenRefused(name: string, apply: Mend['apply']): Mend {
  const named = new RegExp(`${name}(?:\\\\?["'\`]|=)`)
  return { isWanted: (refusal) => REFUSAL.test(refusal) && named.test(refusal), apply }
}

function without(name: string): (record: Body) => Body {
  return (record) => Object.fromEntries(Object.entries(record).filter(([key]) => key !== name))
}

function withMessages(body: Body, change: (messages: Body[]) => Body[]): Body {
  return Array.isArray(body.messages) ? { ...body, messages: change(body.messages.filter(isRecord)) } : body
}

/** One provider takes its own form of ids alone, and a conversation may hold the calls of other models. */
function renameCalls(messages: Body[]): Body[] {
  const names = new Map<unknown, string>()
  const rename = (id: unknown) => {
    const name = names.get(id) ?? `call${String(names.size).padStart(5, '0')}`
    names.set(id, name)
    return name
  }
  return messages.map((message) => ({
    ...message,
    ...(Array.isArray(message.tool_calls) && {
      tool_calls: message.tool_calls.map((call: Body) => ({ ...call, id: rename(call.id) })),
    }),
    ...('tool_call_id' in message && { tool_call_id: rename(message.tool_call_id) }),
  }))
}

/** A picture that a tool made follows its result as if the user had sent it; so does a prompt after a stopped turn. */
function answerTools(messages: Body[]): Body[] {
  return messages.flatMap((message, index) =>
    message.role === 'user' && messages[index - 1]?.role === 'tool'
      ? [{ role: 'assistant', content: 'Done.' }, message]
      : [message],
  )
}

/**
 * A conversation goes on with a model that can't see, and so does a turn whose tools make pictures: they follow the tool's
 * result. About the newest prompt's own pictures the user has to know.
 */
function dropOtherPictures(messages: Body[]): Body[] {
  const isOfTool = (index: number) => messages[index - 1]?.role === 'tool' && Array.isArray(messages[index]?.content)
  const prompt = messages.findLastIndex(({ role }, index) => role === 'user' && !isOfTool(index))
  return messages.map((message, index) => {
    if (index === prompt || !Array.isArray(message.content)) return message
    const placeholder = index < prompt ? '[Image attached earlier]' : '[An image, which you can’t see]'
    const texts = message.content.map((part: Body) => part.text ?? placeholder)
    return { ...message, content: texts.join('\n\n') }
  })
}

/** Instructions stand at the head of the first prompt. */
function instructAsUser(messages: Body[]): Body[] {
  const isInstruction = ({ role }: Body) => role === 'system' || role === 'developer'
  const instructions = messages.filter(isInstruction).flatMap(({ content }) => partsOf(content))
  const others = messages.filter((message) => !isInstruction(message))
  const first = others.findIndex(({ role }) => role === 'user')
  if (instructions.length === 0 || first < 0) return others
  const content = plainIfText([...instructions, ...partsOf(others[first]!.content)])
  return others.with(first, { ...others[first], content })
}

/** What the system and the tools say is told in the user's name, and what one side says in a row becomes one message. */
function tellAsConversation(messages: Body[]): Body[] {
  const names = new Map(messages.flatMap(callsOf).map(({ id, name }) => [id, name]))
  const told = messages.map((message): Body => {
    if (message.role === 'tool') {
      const name = names.get(message.tool_call_id) ?? 'tool'
      return { role: 'user', content: [textPart(`The tool "${name}" answered:`), ...partsOf(message.content)] }
    }
    const calls = callsOf(message).map(({ name, input }) => textPart(`I call the tool "${name}" with ${input}.`))
    return {
      role: message.role === 'assistant' ? 'assistant' : 'user',
      content: [...partsOf(message.content), ...calls],
    }
  })
  const joined: Body[] = []
  for (const message of told) {
    const last = joined.at(-1)
    if (last && last.role === message.role) last.content = [...partsOf(last.content), ...partsOf(message.content)]
    else joined.push({ ...message })
  }
  return joined.map(({ role, content }) => ({ role, content: plainIfText(partsOf(content)) }))
}

function callsOf({ tool_calls: calls }: Body): { id: unknown; name: string; input: string }[] {
  if (!Array.isArray(calls)) return []
  return calls.filter(isRecord).map(({ id, function: called }) => {
    const { name, arguments: input } = isRecord(called) ? called : {}
    return { id, name: String(name), input: String(input) }
  })
}

function textPart(text: string): Body {
  return { type: 'text', text }
}

function partsOf(content: unknown): Body[] {
  if (Array.isArray(content)) return content.filter(isRecord)
  return typeof content === 'string' && content ? [textPart(content)] : []
}

function plainIfText(parts: Body[]): unknown {
  return parts.every(({ type }) => type === 'text') ? parts.map(({ text }) => text).join('\n\n') : parts
}
