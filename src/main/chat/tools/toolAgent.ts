/**
 * A model loop inside a tool call. It keeps large tools and their many results out of the conversation, which gets the
 * closing report only. What goes on meanwhile is told as events, since it may last minutes.
 */
import {
  isStepCount,
  streamText,
  type LanguageModel,
  type ModelMessage,
  type Telemetry,
  type ToolCallRepairFunction,
  type ToolSet,
} from 'ai'
import { extractMessage } from '../../../common/lib/appErrors.ts'
import { attachGeneratedImageFollowUps, type GeneratedImageReader } from '../../../common/lib/chat/generatedImages.ts'
import { fillToolResultOutput } from '../../../common/lib/chat/tools/toolOutputs.ts'
import type { MediaAgentRunResult } from '../../../common/types/chat.ts'
import type { MediaAgentEvent } from '../../../common/types/kernel.ts'

interface ToolAgentRun {
  model: LanguageModel
  system: string
  /** `pending` is to get each call's result as soon as it runs. */
  buildTools(pending: Map<string, Promise<unknown>>): ToolSet
  /** As the conversation's model wrote it. */
  request: string
  /** Stand before the request: pictures to work on, for instance. */
  priorMessages?: ModelMessage[]
  abortSignal?: AbortSignal
  repairToolCall?: ToolCallRepairFunction<ToolSet>
  /** Lets the model look at what its tools have made. */
  presentGeneratedImages?: { read: GeneratedImageReader; vision: boolean }
  maxSteps?: number
  maxOutputTokens?: number
  telemetry?: Telemetry
  onEvent?(event: MediaAgentEvent): void
}

const USUAL_STEPS = 6
/** In tokens: a model that has lost its way would write until its context is full. */
const LONGEST_STEP = 4096

/**
 * Fails when the model does before anything was done. A tool that fails is something that the model can report, and what
 * tools have made isn't lost because the model then fails.
 */
export async function runToolAgent(run: ToolAgentRun): Promise<MediaAgentRunResult> {
  const { presentGeneratedImages: present, onEvent = () => {} } = run
  const pending = new Map<string, Promise<unknown>>()
  const calls = new Map<string, { toolName: string; input: unknown }>()
  let failure: unknown

  const result = streamText({
    ...(run.telemetry && { telemetry: { integrations: run.telemetry } }),
    model: run.model,
    instructions: run.system,
    messages: [...(run.priorMessages ?? []), { role: 'user', content: run.request }],
    tools: run.buildTools(pending),
    maxOutputTokens: Math.min(run.maxOutputTokens ?? LONGEST_STEP, LONGEST_STEP),
    stopWhen: isStepCount(run.maxSteps ?? USUAL_STEPS),
    abortSignal: run.abortSignal,
    repairToolCall: run.repairToolCall,
    maxRetries: 0,
    // It comes in the stream, too.
    onError() {},
    async prepareStep({ messages }) {
      return present ? { messages: await attachGeneratedImageFollowUps(messages, present.read, present.vision) } : {}
    },
    onToolExecutionStart({ toolCall: { toolCallId, toolName, input } }) {
      calls.set(toolCallId, { toolName, input })
      onEvent({ type: 'phase', phase: 'running-tool' })
      onEvent({ type: 'tool-start', toolCallId, toolName, input })
    },
    async onToolExecutionEnd({ toolCall: { toolCallId }, toolOutput }) {
      await fillToolResultOutput(pending, toolCallId, toolOutput)
      // What ended because the run was stopped hasn't failed.
      if (run.abortSignal?.aborted) return
      const output = toolOutput.type === 'tool-result' ? toolOutput.output : undefined
      const error = toolOutput.type === 'tool-error' ? extractMessage(toolOutput.error) : undefined
      onEvent({ type: 'tool-finish', toolCallId, output, ...(error !== undefined && { error }) })
    },
  })

  for await (const part of result.stream) {
    if (part.type === 'start-step') onEvent({ type: 'phase', phase: 'planning' })
    else if (part.type === 'reasoning-delta') onEvent({ type: 'narration-delta', kind: 'reasoning', text: part.text })
    else if (part.type === 'text-delta') onEvent({ type: 'narration-delta', kind: 'text', text: part.text })
    // What follows a failure only says that the answer is incomplete.
    else if (part.type === 'error') failure ??= part.error
  }
  run.abortSignal?.throwIfAborted()
  // The stream may end while a tool still works.
  const steps = await Promise.all(
    [...calls].map(async ([toolCallId, call]) => ({ ...call, output: await outputOf(pending.get(toolCallId)) })),
  )
  if (failure === undefined) return { text: await result.text, steps }
  if (steps.length === 0) throw failure instanceof Error ? failure : new Error(extractMessage(failure))
  return { text: `Broke off after this: ${extractMessage(failure)}`, steps }
}

async function outputOf(running: Promise<unknown> | undefined): Promise<unknown> {
  try {
    return await running
  } catch (error) {
    return { success: false, message: extractMessage(error) }
  }
}
