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
import { failed, judgeStep, refusalOf } from './contextFit.ts'
import type { AgentRuntime } from './loadRuntime.ts'
import { speakDialect, type ReasoningDialect } from './reasoningDialect.ts'
import { textIn } from './textIn.ts'
import type { TokenMeasure } from './tokenMeasure.ts'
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
/** What a step that broke off is called, for the runtime to try it again. */
const BROKEN_OFF = 'Connection lost.'
const BROKEN_OFF_TEXTS = [ENGLISH['answer/connection-lost'], ENGLISH['answer/broken-off']]
const MOST_CUTS = 6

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
    for (const id of callIdsIn(context)) callIds.add(id)
    const request: Model<'openai-completions'> = {
      ...model,
      api: 'openai-completions',
      baseUrl: settings.baseUrl,
      compat: compatOf(settings.dialect),
    }
    const stream = withFetch(isSummary ? sendFitting(settings.send) : settings.send, callIds, () =>
      streamSimpleOpenAICompletions(
        request,
        { ...context, systemPrompt: context.systemPrompt && withoutRuntimeManuals(context.systemPrompt) },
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
      const { measure } = settings
      if (isSummary) return judgeSummary(message, excerptOf(context, model.contextWindow), measure.isFull())
      const step = judgeStep(message, context, model.contextWindow, measure)
      return BROKEN_OFF_TEXTS.some((text) => step.errorMessage?.includes(text)) ? failed(step, BROKEN_OFF) : step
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
  if (stopReason === 'aborted' || (stopReason === 'stop' && textIn(content).trim())) return message
  if (!excerpt) return failed(message, message.errorMessage ?? EMPTY_ANSWER)
  if (stopReason === 'error' && !isFull && !refusalOf(message)) return message
  return { ...message, stopReason: 'stop', errorMessage: undefined, content: [{ type: 'text', text: excerpt }] }
}

/** The runtime asks for a summary with all that was said, and the summary before, in one text. Others ask without tools, too. */
function excerptOf({ messages }: Context, contextWindow: number): string | undefined {
  const text = messages.map(({ content }) => textIn(content)).join('')
  const [, said = '', before = ''] = TO_SUMMARISE.exec(text) ?? []
  return [before, said]
    .map((part) => withoutMiddle(part, contextWindow * EXCERPT))
    .join('\n')
    .trim()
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
