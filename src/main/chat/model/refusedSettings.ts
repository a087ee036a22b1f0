/**
 * Servers that speak one protocol refuse different parts of the same request: some newer models want the limit of the
 * answer under another name and no temperature, some providers can't read back what a model thought before it called a
 * tool. The refusal says what it is about, so the request is sent again as the server wants it.
 */
import { isRecord } from '../../../common/lib/isRecord.ts'

type Body = Record<string, unknown>

interface Mend {
  isWanted(refusal: string): boolean
  apply(body: Body): Body
  /** Only when no other fits. */
  isLastResort?: true
}

const REFUSAL = /unsupported|unrecognized|unknown|deprecated|forbidden|not (?:supported|permitted)/i

/** Providers rarely say beforehand which of their models can't call tools. "At most 128 tools" is something else. */
const HAS_NO_TOOLS = [
  /\b(?:support|supports|supported)[^.\d]{0,20} (?:tools?|tool use|tool calling|function calling)\b/i,
  /\b(?:tools?|tool choice|tool calling|function calling)[`'"]? (?:is|are) not (?:supported|enabled)/i,
  /tool choice requires/i,
]

const mends: Mend[] = [
  whenRefused('max_tokens', ({ max_tokens: limit, ...rest }) => ({ ...rest, max_completion_tokens: limit })),
  whenRefused('temperature', without('temperature')),
  whenRefused('stream_options', without('stream_options')),
  whenRefused('tool_choice', without('tool_choice')),
  whenRefused('reasoning_content', (body) =>
    withMessages(body, (messages) => messages.map(without('reasoning_content'))),
  ),
  {
    isWanted: (refusal) => HAS_NO_TOOLS.some((words) => words.test(refusal)),
    apply: ({ tools: _tools, tool_choice: _choice, ...body }) => body,
  },
  {
    isWanted: (refusal) => /a-z, A-Z, 0-9, with a length of 9|alphanumeric strings with length 9/.test(refusal),
    apply: (body) => withMessages(body, renameCalls),
  },
  {
    isWanted: (refusal) => /unknown variant `image_url`|value must be a string|image input/.test(refusal),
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
  },
]

/** Remembers what was refused, for the further requests of a turn. */
export function createSettingsMender() {
  const wanted = new Set<Mend>()

  return async function sendMended(body: string, send: (body: string) => Promise<Response>): Promise<Response> {
    const answer = await send(wanted.size > 0 ? applyAll(wanted, body) : body)
    if (answer.ok) return answer
    // The answer can still be read.
    const refusal = await answer
      .clone()
      .text()
      .catch(() => '')
    const fitting = mends.filter((mend) => !wanted.has(mend) && mend.isWanted(refusal))
    if (fitting.length === 0) return answer
    const better = fitting.filter(({ isLastResort }) => !isLastResort)
    const more = better.length > 0 ? better : fitting
    more.forEach((mend) => wanted.add(mend))
    return sendMended(body, send)
  }
}

function applyAll(wanted: ReadonlySet<Mend>, body: string): string {
  const inOrder = mends.filter((mend) => wanted.has(mend))
  return JSON.stringify(inOrder.reduce<Body>((request, mend) => mend.apply(request), JSON.parse(body)))
}

/** A name ends with a quotation mark in every such refusal; what the user has written about it mostly doesn't. */
function whenRefused(name: string, apply: Mend['apply']): Mend {
  const named = new RegExp(`${name}\\\\?["'\`]`)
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
