/**
 * Every model request of agents passes here: the steps of a turn, summaries of a long conversation, reviews of memory.
 * The runtime builds the request and reads the answer; where it goes, with which key and which sampling, is decided anew
 * for each one, because a local server moves to another port whenever a media run has borrowed the GPU.
 */
import type {
  Api,
  AssistantMessage,
  AssistantMessageEventStream,
  Context,
  Model,
  SimpleStreamOptions,
} from '@mariozechner/pi-ai'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { readRefusedLength } from '../../../common/lib/chat/refusedLength.ts'
import { templateWithoutThinking } from '../../../common/lib/chat/sampling.ts'
import { codedTextOf, ENGLISH } from '../../../common/lib/codedTexts.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import { withoutMiddle } from '../../../common/lib/withoutMiddle.ts'
import type { AgentRuntime } from './loadRuntime.ts'
import { speakDialect, type ReasoningDialect } from './reasoningDialect.ts'
import type { TokenMeasure } from './tokenMeasure.ts'
import { CUT_OFF } from './wholeCalls.ts'
import { mendWrittenCalls } from './writtenCalls.ts'

interface ModelRequest {
  method?: string
  headers?: RequestInit['headers']
  signal?: AbortSignal | null
  body: string
}

export type SendModelRequest = (request: ModelRequest) => Promise<Response>

/** What one session's model calls need beyond what the runtime knows. */
interface ModelCallSettings {
  /** Where the model says it is, for the runtime's own knowledge of providers; no request goes there. */
  baseUrl: string
  send: SendModelRequest
  dialect?: ReasoningDialect
  /** The times of prompts that the model found too long: the ones after them are asked without them. */
  refusedPrompts?: Set<number>
  measure: TokenMeasure
  /** Fields laid over each request's body; asked for every time. */
  bodyFields(): Record<string, unknown> | undefined
}

/** The name under which the runtime finds the function below. */
export const MODEL_API = 'zmbx-chat'

/** Longer than any answer takes, and the longest that a timer can wait. */
const NO_TIMEOUT = 2 ** 31 - 1
const EMPTY_ANSWER = 'The answer is empty or cut off.'
/** Letters for each token of the context: an excerpt has to make room, too. */
const EXCERPT = 1 / 16
const TO_SUMMARISE =
  /^<conversation>\n([^]*)\n<\/conversation>\n\n(?:<previous-summary>\n([^]*)\n<\/previous-summary>)?/
/** The runtime knows it by these words. */
const CONTEXT_FULL = 'This conversation exceeds the context window of the model.'
/** What a step that broke off is called, for the runtime to try it again. */
const BROKEN_OFF = 'Connection lost.'
const BROKEN_OFF_TEXTS = [ENGLISH['answer/connection-lost'], ENGLISH['answer/broken-off']]
const MOST_CUTS = 6
/** Servers keep some tokens for themselves. */
const FULL = 0.98
/** With less room than this for an answer, no piece of a file is worth writing. */
const PIECE = 1 / 8

export type ModelCalls = ReturnType<typeof createModelCalls>

export function createModelCalls({
  streamSimpleOpenAICompletions,
}: Pick<AgentRuntime, 'streamSimpleOpenAICompletions'>) {
  /** By the address that stands in the session's model. */
  const sessions = new Map<string, ModelCallSettings>()
  /** Of all tool calls so far, in whatever session: cards and media runs are found by them. */
  const callIds = new Set<string>()
  let opened = 0

  function streamSimple(
    model: Model<Api>,
    context: Context,
    options?: SimpleStreamOptions,
  ): AssistantMessageEventStream {
    const settings = sessions.get(model.baseUrl)
    if (!settings) throw new Error('This agent session has ended.')
    const isSummary = !context.tools
    const refused = (settings.refusedPrompts ??= new Set())
    for (const id of callIdsIn(context)) callIds.add(id)
    const request: Model<'openai-completions'> = {
      ...model,
      api: 'openai-completions',
      baseUrl: settings.baseUrl,
      compat: compatOf(settings.dialect),
    }
    const messages = context.messages
      // Of an answer that failed nothing is sent.
      .filter((message) => message.role !== 'assistant' || message.stopReason !== 'error')
      .filter(
        ({ role, timestamp }, index, all) =>
          !refused.has(timestamp) || role !== 'user' || all[index + 1]?.role !== 'user',
      )
    const stream = withFetch(isSummary ? sendFitting(settings.send) : settings.send, callIds, () =>
      streamSimpleOpenAICompletions(
        request,
        { ...context, messages, systemPrompt: context.systemPrompt && withoutRuntimeManuals(context.systemPrompt) },
        {
          ...options,
          // The runtime would cut it, and half a file with it.
          maxTokens: options?.maxTokens ?? model.maxTokens,
          // Whoever waits longer is the server's own business, and the runtime tries again by itself.
          timeoutMs: NO_TIMEOUT,
          maxRetries: 0,
          async onPayload(built) {
            const body = (await options?.onPayload?.(built, model)) ?? built
            if (!isRecord(body)) return body
            const spoken = speakDialect(body, settings.dialect, options?.reasoning !== undefined)
            const fields = settings.bodyFields()
            return { ...spoken, ...(isSummary ? withoutThinking(fields) : fields) }
          },
        },
      ),
    )
    const result = stream.result.bind(stream)
    stream.result = async () => {
      const message = await result()
      if (isSummary) return judgeSummary(message, excerptOf(context, model.contextWindow), settings.measure.isFull())
      if (isTooLong(message)) for (const prompt of tooLongPrompts(messages)) refused.add(prompt.timestamp)
      const isFull = isTooLong(message) || fillsContext(message, model.contextWindow)
      const mayBeCut = settings.measure.isFull() && !hasJustBeenCut(messages)
      const judged = judgeStep(message, model.contextWindow, mayBeCut)
      settings.measure.learn({ ...context, messages }, promptTokensOf(message), isFull)
      return judged
    }
    return stream
  }

  /** Gives the address to put into the session's model. */
  function open(id: string, settings: ModelCallSettings): string {
    opened += 1
    // One that is still ending may have the same id.
    const address = `http://${id}-${opened}.session.invalid/v1`
    sessions.set(address, settings)
    return address
  }

  return { streamSimple, open, close: (address: string) => void sessions.delete(address) }
}

/** Those of a conversation that has begun before this start. */
function callIdsIn({ messages }: Context): string[] {
  return messages.flatMap((message) =>
    message.role === 'assistant' ? message.content.flatMap((part) => (part.type === 'toolCall' ? [part.id] : [])) : [],
  )
}

/** The client takes the `fetch` that it finds when it is made, which happens before the call below returns. */
function withFetch<Result>(send: SendModelRequest, callIds: Set<string>, start: () => Result): Result {
  const outside = globalThis.fetch
  globalThis.fetch = async (_address, init) => {
    const { method, headers, signal, body } = init ?? {}
    if (typeof body !== 'string') throw new TypeError('A model request is text')
    return mendWrittenCalls(await send({ method, headers, signal, body }), callIds)
  }
  try {
    return start()
  } finally {
    globalThis.fetch = outside
  }
}

/** A request that reached no server, as an answer: of a failure the client would only say that there was one. */
export function unanswered(error: unknown): Response {
  const isWorthAnotherTry = codedTextOf(error)?.code === 'server/unreachable'
  return Response.json({ error: { message: extractMessage(error) } }, { status: isWorthAnotherTry ? 503 : 400 })
}

function compatOf(dialect: ReasoningDialect | undefined): Model<'openai-completions'>['compat'] {
  if (!dialect) {
    return {
      supportsDeveloperRole: false,
      supportsReasoningEffort: false,
      supportsStore: false,
      maxTokensField: 'max_tokens',
    }
  }
  const { thinkingFormat, ...compat } = dialect
  return thinkingFormat === 'together' ? compat : { ...compat, thinkingFormat }
}

/** Its manuals lie in folders of this computer that no agent can read, and its name says nothing to a user. */
function withoutRuntimeManuals(prompt: string): string {
  return prompt
    .replace(' operating inside pi, a coding agent harness', '')
    .replace(/\n\nPi documentation \([^]*?links to related docs[^\n]*/, '')
}

function withoutThinking(fields: Record<string, unknown> = {}): Record<string, unknown> {
  const template = templateWithoutThinking(fields.chat_template_kwargs)
  return { ...fields, ...(template && { chat_template_kwargs: template }) }
}

/**
 * Models that think, and small ones, often end before they have written one, and would again. What was said then stands in for
 * it, as far as a summary may be long. A server that fails may do better next time, unless the conversation can't wait.
 */
function judgeSummary(message: AssistantMessage, excerpt: string | undefined, isFull: boolean): AssistantMessage {
  const { stopReason, content } = message
  const hasText = content.some((part) => textOf(part).trim() !== '')
  if (stopReason === 'aborted' || (stopReason === 'stop' && hasText)) return message
  if (!excerpt) return failed(message, message.errorMessage ?? EMPTY_ANSWER)
  if (stopReason === 'error' && !isFull && !isTooLong(message)) return message
  return { ...message, stopReason: 'stop', errorMessage: undefined, content: [{ type: 'text', text: excerpt }] }
}

/** The runtime asks for a summary with all that was said, and the summary before, in one text. Others ask without tools, too. */
function excerptOf({ messages }: Context, contextWindow: number): string | undefined {
  const text = messages
    .map(({ content }) => (typeof content === 'string' ? content : content.map(textOf).join('')))
    .join('')
  const [, said = '', before = ''] = TO_SUMMARISE.exec(text) ?? []
  return [before, said]
    .map((part) => withoutMiddle(part, contextWindow * EXCERPT))
    .join('\n')
    .trim()
}

/**
 * An answer that ended because the context was full would end there again and again. The runtime summarises the
 * conversation and asks anew, once it reads that there is no room. A call that fills it even then is too long itself: it stays
 * as it is, cut off, and the model hears once that it can write a file in pieces.
 */
function judgeStep(message: AssistantMessage, contextWindow: number, mayBeCut: boolean): AssistantMessage {
  if (isTooLong(message)) return failed(message, `${CONTEXT_FULL} (${message.errorMessage})`)
  if (BROKEN_OFF_TEXTS.some((text) => message.errorMessage?.includes(text))) return failed(message, BROKEN_OFF)
  if (!fillsContext(message, contextWindow)) return message
  const isCall = message.content.some(({ type }) => type === 'toolCall')
  if (mayBeCut && isCall && message.usage.output > contextWindow * PIECE) return message
  const needed = Math.max(tokensOf(message), contextWindow)
  return failed(message, `${CONTEXT_FULL} (The prompt has ${needed} tokens, the model takes at most ${contextWindow}.)`)
}

function fillsContext(message: AssistantMessage, contextWindow: number): boolean {
  return message.stopReason === 'length' && tokensOf(message) >= contextWindow * FULL
}

const tokensOf = ({ usage }: AssistantMessage) => usage.input + usage.cacheRead + usage.output

function hasJustBeenCut(messages: Context['messages']): boolean {
  const last = messages.at(-1)
  return last?.role === 'toolResult' && last.content.some((part) => textOf(part).includes(CUT_OFF))
}

/** As its server has counted them; 0 when it hasn't. */
function promptTokensOf({ usage, errorMessage }: AssistantMessage): number {
  const refused = readRefusedLength(errorMessage ?? '')
  return refused?.promptTokens ?? usage.input + usage.cacheRead
}

const textOf = (part: { type: string; text?: string }) => (part.type === 'text' ? (part.text ?? '') : '')

function isTooLong({ stopReason, errorMessage }: AssistantMessage): boolean {
  return stopReason === 'error' && readRefusedLength(errorMessage ?? '') !== undefined
}

/** The newest prompt, and the longest of those before it that have no answer either. */
function tooLongPrompts(messages: Context['messages']): Context['messages'] {
  const unanswered = messages.slice(messages.findLastIndex(({ role }) => role !== 'user') + 1)
  const lengthOf = ({ content }: Context['messages'][number]) => JSON.stringify(content).length
  const [longest] = unanswered.toSorted((one, other) => lengthOf(other) - lengthOf(one))
  return unanswered.filter((message) => message === longest || message === unanswered.at(-1))
}

/**
 * A conversation may have outgrown the model by so much that it can't even be summarised whole. The summary then does without
 * the middle of it. Whatever else is asked has to be read whole: what a model leaves out of its notes is forgotten.
 */
function sendFitting(send: SendModelRequest): SendModelRequest {
  return async (request) => {
    let { body } = request
    const mostCuts = body.includes('<conversation>') ? MOST_CUTS : 0
    for (let cuts = 0; ; cuts += 1) {
      const answer = await send({ ...request, body })
      if (answer.ok || cuts === mostCuts || !readRefusedLength(await answer.clone().text())) return answer
      body = withoutMiddleOfLongest(body)
    }
  }
}

/** Of the longest text of a request. */
function withoutMiddleOfLongest(body: string): string {
  let longest = ''
  const request: unknown = JSON.parse(body, (_key, value: unknown) => {
    if (typeof value === 'string' && value.length > longest.length) longest = value
    return value
  })
  const shorter = withoutMiddle(longest, longest.length / 2)
  return JSON.stringify(request, (_key, value: unknown) => (value === longest ? shorter : value))
}

/** With the time of its end: one that began in the moment in which the conversation was shortened would count as older. */
function failed(message: AssistantMessage, errorMessage: string): AssistantMessage {
  return { ...message, stopReason: 'error', errorMessage, timestamp: Date.now() }
}
