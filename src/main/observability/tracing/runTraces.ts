/**
 * Turns what chats, agents, tools and the window do into spans: one trace for each run, with its tools below it, and below
 * them whatever they have set off. Nothing here may fail or hold up the work that it describes.
 */
import { hostname } from 'node:os'
import type { Telemetry } from 'ai'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { isRecord } from '../../../common/lib/isRecord.ts'
import type { ChatTraceContext } from '../../../common/types/chat.ts'
import type { ComputeWindowStats } from '../../../common/types/compute.ts'
import type { LlamaCppTimings } from '../../../common/types/message.ts'
import type { SpanExport, TraceSpan } from './spanExport.ts'
import {
  callFacts,
  callStats,
  createRunSpeeds,
  identityFacts,
  type AgentRunIdentity,
  metadata,
  rootFacts,
  type Attributes,
  type InferenceCallStats,
  type MeasuredCall,
  type RunSpeeds,
  type ServerFacts,
  type TraceContext,
} from './traceFacts.ts'

export interface TraceSources {
  serverFacts(backend: 'llamaCPP' | 'karvex'): ServerFacts
  /** Figures of the computer since then; those of the GPU by its name. */
  computeWindowSince(sinceMs: number, deviceName?: string): ComputeWindowStats | undefined
  computeAttributes(stats: ComputeWindowStats, includeGpu: boolean): Attributes
  computeMetadata(stats: ComputeWindowStats, includeGpu: boolean): Attributes
  warn(message: string): void
}

interface RunStart {
  /** Asked again whenever a span ends: an agent may think less after its plan, and rename its game. */
  describe(): { context?: TraceContext; identity?: AgentRunIdentity }
  input?: unknown
  /** The key of the conversation, or the id of the agent's session: viewers show its turns together. */
  conversation?: string
  /** The tool call that this run serves. Its trace goes on then. */
  withinToolCall?: string
}

/** What a model was asked. */
interface ModelRequestFacts {
  model?: string
  messages?: unknown
  /** The tools that the model could call. */
  tools?: unknown
}

/** One run of a model with its tools. */
export interface RunTrace {
  setInput(input: unknown): void
  /** What the user waits for besides the model: the queue, its loading, documents. */
  step<Result>(name: string, work: () => Promise<Result>): Promise<Result>
  modelCall(name: string): ModelCallTrace
  toolStarted(call: { toolCallId: string; spanName: string; toolName: string; input: unknown }): void
  toolEnded(toolCallId: string, outcome: { output?: unknown; error?: string }): void
  end(outcome?: { output?: unknown; error?: string }): void
}

export interface ModelCallTrace {
  asked(request: ModelRequestFacts): void
  end(outcome: {
    stats: InferenceCallStats
    inputTokens?: number
    outputTokens?: number
    output?: unknown
    error?: string
  }): void
}

export interface ChatRunStart extends Pick<RunStart, 'conversation' | 'withinToolCall'> {
  context?: ChatTraceContext
}

/** A chat's run. Its model client tells what it does; how it ended, and why, knows only who has read the answer. */
export interface ChatRunTrace extends Pick<RunTrace, 'step'> {
  telemetry: Telemetry
  /** The server's own figures of the call that is ending. */
  noteTimings(timings: LlamaCppTimings | undefined): void
  /**
   * `error`: as the user is told it, without any key. `written`: what there was of the answer, since nobody tells it of a
   * model that is stopped.
   */
  end(error?: string, written?: string): void
}

interface OpenTool {
  span: TraceSpan
  speeds: RunSpeeds
  isMedia: boolean
}

const MEDIA_TOOLS = new Set(['media', 'generateImage', 'editImage', 'comfyUI', 'comfyUiImageEdit'])
const MOST_WINDOW_SPANS = 64

/** Traces of two computers never look alike. */
const machine = metadata({ hostname: hostname() })

export type RunTraces = ReturnType<typeof createRunTraces>

export function createRunTraces(spans: SpanExport, sources: TraceSources) {
  /** By the ids of their calls, in the order in which they began. */
  const tools = new Map<string, OpenTool>()
  const windowSpans = new Map<string, TraceSpan>()

  function startRun(name: string, { describe, input, conversation, withinToolCall }: RunStart): RunTrace {
    const startedAt = Date.now()
    const { context = {}, identity } = describe()
    const above = withinToolCall === undefined ? undefined : tools.get(withinToolCall)
    const speeds = above?.speeds ?? createRunSpeeds()
    const local = context.backend === 'llamaCPP' || context.backend === 'karvex' ? context.backend : undefined
    const hasGpu = context.backend !== 'cloud'
    const own = new Set<string>()
    const run = spans.startSpan(name, {
      parent: above?.span,
      input,
      attributes: {
        'gen_ai.operation.name': 'invoke_agent',
        'gen_ai.conversation.id': conversation,
        ...(!above && {
          ...machine,
          ...identityFacts(identity),
          ...rootFacts(context),
        }),
      },
    })
    const figures = (since: number) => sources.computeWindowSince(since, context.deviceName)

    return {
      setInput: run.setInput,
      step: (stepName, work) => inSpan(spans.startSpan(stepName, { parent: run }), work),
      modelCall(callName) {
        const calledAt = Date.now()
        // Not earlier: for its model the run may have had another server started.
        if (!above && local) run.set(rootFacts(context, sources.serverFacts(local)))
        const span = spans.startSpan(callName, {
          parent: run,
          type: 'LLM',
          attributes: { 'gen_ai.operation.name': 'chat', 'gen_ai.system': context.backend },
        })
        return {
          asked({ model, messages, tools: offered }) {
            span.set({ 'gen_ai.request.model': model })
            if (messages !== undefined) span.setInput(messages)
            if (offered !== undefined) span.set({ 'gen_ai.tool.definitions': JSON.stringify(offered) })
          },
          end({ stats, inputTokens, outputTokens, output, error }) {
            const compute = figures(calledAt)
            span.set({
              ...callFacts(describe().context, stats),
              'gen_ai.usage.input_tokens': inputTokens,
              'gen_ai.usage.output_tokens': outputTokens,
              ...(compute && sources.computeAttributes(compute, hasGpu)),
            })
            if (output !== undefined) span.setOutput(output)
            span.end(error)
            speeds.add(stats)
          },
        }
      },
      toolStarted({ toolCallId, spanName, toolName, input: args }) {
        const attributes = {
          'gen_ai.operation.name': 'execute_tool',
          'gen_ai.tool.name': toolName,
          'gen_ai.tool.call.id': toolCallId,
        }
        const span = spans.startSpan(spanName, { parent: run, type: 'TOOL', input: args, attributes })
        tools.set(toolCallId, { span, speeds, isMedia: MEDIA_TOOLS.has(toolName) })
        own.add(toolCallId)
      },
      toolEnded(toolCallId, { output, error }) {
        const tool = tools.get(toolCallId)
        if (!tool) return
        if (output !== undefined) tool.span.setOutput(output)
        tool.span.end(error ?? failureIn(output))
        tools.delete(toolCallId)
        own.delete(toolCallId)
      },
      end({ output, error } = {}) {
        // A run that was stopped may leave tools behind.
        for (const toolCallId of own) this.toolEnded(toolCallId, {})
        const compute = figures(startedAt)
        if (compute) run.set(sources.computeAttributes(compute, hasGpu))
        if (!above) {
          run.set({
            ...identityFacts(describe().identity),
            ...(compute && metadata(sources.computeMetadata(compute, hasGpu))),
            ...speeds.facts(),
          })
        }
        if (output !== undefined) run.setOutput(output)
        run.end(error)
      },
    }
  }

  function chatRun({ context, conversation, withinToolCall }: ChatRunStart): ChatRunTrace {
    const run = startRun('ai.streamText', { describe: () => ({ context }), conversation, withinToolCall })
    let call: ModelCallTrace | undefined
    /** What the client has told of the call. That it broke off may show only when its answer has been read. */
    let outcome: Parameters<ModelCallTrace['end']>[0] = { stats: {} }
    let timings: LlamaCppTimings | undefined
    /** The newest text of the model. */
    let output: string | undefined
    let hasEnded = false

    /** A callback that throws, or answers a promise, would hold up the turn. One that comes late has nothing to tell. */
    function quietly<Event>(name: string, work: (event: Event) => void) {
      return (event: Event): void => {
        try {
          if (!hasEnded) work(event)
        } catch (error) {
          sources.warn(`chat telemetry event '${name}' failed: ${extractMessage(error)}`)
        }
      }
    }

    function endCall(error?: string) {
      call?.end({ ...outcome, error })
      call = undefined
      outcome = { stats: {} }
    }

    const telemetry: Telemetry = {
      onStart: quietly('onStart', (event) => 'messages' in event && run.setInput(event.messages)),
      onLanguageModelCallStart: quietly('onLanguageModelCallStart', ({ modelId, instructions, messages, tools }) => {
        endCall()
        call = run.modelCall('ai.streamText.doStream')
        call.asked({
          model: modelId,
          messages: instructions ? [{ role: 'system', content: instructions }, ...messages] : messages,
          tools,
        })
      }),
      onLanguageModelCallEnd: quietly('onLanguageModelCallEnd', ({ performance, usage, content }) => {
        const measured: MeasuredCall = performance
        const { inputTokens, outputTokens } = usage
        outcome = { stats: callStats(timings, measured), inputTokens, outputTokens, output: content }
        timings = undefined
        output = content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('') || output
        // No such tool, or not with that input: it never runs.
        const refused = content.filter((part) => part.type === 'tool-call').filter(({ invalid }) => invalid)
        if (refused.length > 0) endCall()
        for (const { toolCallId, toolName, input, error } of refused) {
          run.toolStarted({ toolCallId, toolName, spanName: `ai.tool ${toolName}`, input })
          run.toolEnded(toolCallId, { error: extractMessage(error) })
        }
      }),
      onToolExecutionStart: quietly('onToolExecutionStart', ({ toolCall: { toolCallId, toolName, input } }) => {
        endCall()
        run.toolStarted({ toolCallId, toolName, spanName: `ai.tool ${toolName}`, input })
      }),
      onToolExecutionEnd: quietly('onToolExecutionEnd', ({ toolCall: { toolCallId }, toolOutput }) => {
        const failed = toolOutput.type === 'tool-error'
        run.toolEnded(
          toolCallId,
          failed
            ? { error: extractMessage(toolOutput.error) }
            : { output: 'output' in toolOutput ? toolOutput.output : null },
        )
      }),
    }
    return {
      telemetry,
      step: run.step,
      noteTimings: (latest) => void (timings = latest ?? timings),
      end(error, written) {
        if (hasEnded) return
        hasEnded = true
        endCall(error)
        run.end({ output: (error !== undefined && written) || output, error })
      },
    }
  }

  /** Media work is done one after another in the order of the calls, so the oldest is the one that is served now. */
  function openMediaTool(): TraceSpan | undefined {
    return tools.values().find(({ isMedia }) => isMedia)?.span
  }

  /** Describes a stretch of work below the tool call that it serves. */
  async function during<Result>(
    name: string,
    { toolCallId, attributes, input, failureOf }: TracedWork<Result>,
    work: () => Promise<Result>,
  ): Promise<Result> {
    const parent = toolCallId === undefined ? openMediaTool() : tools.get(toolCallId)?.span
    return inSpan(
      spans.startSpan(name, { parent, attributes: { ...(!parent && machine), ...attributes }, input }),
      work,
      failureOf,
    )
  }

  /** What the window has done, told as it begins and as it ends. */
  function windowSpanStarted({ id, name, attributes, input, parentId }: WindowSpanStart) {
    windowSpans.get(id)?.end()
    windowSpans.delete(id)
    const parent = (parentId !== undefined && windowSpans.get(parentId)) || openMediaTool()
    windowSpans.set(
      id,
      spans.startSpan(name, { parent, attributes: { ...(!parent && machine), ...attributes }, input }),
    )
    // A page that was reloaded doesn't end what it had begun.
    const [oldest] = windowSpans
    if (windowSpans.size <= MOST_WINDOW_SPANS || !oldest) return
    windowSpans.delete(oldest[0])
    oldest[1].end()
  }

  function windowSpanEnded({ id, attributes, input, output, error }: WindowSpanEnd) {
    const span = windowSpans.get(id)
    if (!span) return
    windowSpans.delete(id)
    if (attributes) span.set(attributes)
    if (input !== undefined) span.setInput(input)
    if (output !== undefined) span.setOutput(output)
    span.end(error)
  }

  return { startRun, chatRun, during, windowSpanStarted, windowSpanEnded }
}

async function inSpan<Result>(
  span: TraceSpan,
  work: () => Promise<Result>,
  failureOf: (result: Result) => string | undefined = () => undefined,
): Promise<Result> {
  try {
    const result = await work()
    span.end(failureOf(result))
    return result
  } catch (error) {
    span.end(extractMessage(error))
    throw error
  }
}

/** Some tools tell the model of their failure in an ordinary result. */
function failureIn(output: unknown): string | undefined {
  return isRecord(output) && output.success === false ? String(output.message ?? 'Failed') : undefined
}

export interface TracedWork<Result> {
  /** Left out: whichever media tool is served now. Empty: none. */
  toolCallId?: string
  attributes?: Attributes
  /** What was asked for. */
  input?: unknown
  /** For work that doesn't reject. */
  failureOf?(result: Result): string | undefined
}

interface WindowSpanStart {
  id: string
  name: string
  attributes?: Attributes
  input?: unknown
  /** The id of another span of the window. */
  parentId?: string
}

interface WindowSpanEnd {
  id: string
  attributes?: Attributes
  input?: unknown
  output?: unknown
  error?: string
}
