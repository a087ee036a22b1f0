/**
 * The model calls of one turn: it answers, calls tools, reads their results and goes on, for a limited number of steps.
 * Before each step the turn takes its place in the queue back if it gave it up to ask its user something.
 */
import { isStepCount, streamText, type ModelMessage } from 'ai'
import { attachGeneratedImageFollowUps } from '../../common/lib/chat/generatedImages.ts'
import { fillToolResultOutput } from '../../common/lib/chat/tools/toolOutputs.ts'
import type { TextCode } from '../../common/lib/codedTexts.ts'
import type { ChatTurnRequest } from '../../common/types/chat.ts'
import type { LlamaCppTimings } from '../../common/types/message.ts'
import type { ChatRunTrace } from '../observability/tracing/runTraces.ts'
import { createAnswerMetadata, readTimings } from './answerMetadata.ts'
import { streamAnswer, type AnswerEnding, type AnswerStreamOptions } from './answerStream.ts'
import type { ChatTurnDeps, RunningTurn } from './deps.ts'
import { unansweredPrompts } from './messages.ts'
import { createClientModel } from './model/clientModel.ts'
import { attachScreenshotFollowUps, captureOf } from './tools/toolModelOutput.ts'
import { buildChatTools, repairChatToolCall } from './tools/toolSet.ts'
import { withoutWrittenCalls } from './writtenMarkup.ts'

interface ModelLoopOptions extends Pick<AnswerStreamOptions, 'send'> {
  turn: RunningTurn
  request: ChatTurnRequest
  instructions: string
  /** The conversation as the model gets it. */
  history: ModelMessage[]
  /** Nothing of the answer is sent before it settles, though the model is already at work. */
  ready: Promise<unknown>
  trace?: ChatRunTrace
}

/** Model calls of a turn that has tools. */
const MAX_CHAT_STEPS = 20

export async function runModelLoop(
  { models, queue, readMediaAsDataUri: readMedia, tools: bodies, figures }: ChatTurnDeps,
  { turn, request, instructions, history, ready, send, trace }: ModelLoopOptions,
): Promise<AnswerEnding> {
  const { turnId, signal } = turn
  const { model } = request
  const canSeeImages = model.supportsVision === true
  const pending = new Map<string, Promise<unknown>>()
  /** Captured screens that the model hasn't been shown yet. */
  const captures = new Map<string, string>()
  let timings: LlamaCppTimings | undefined
  let failure: TextCode | undefined
  let step = 0
  const calls = new AbortController()
  const abortSignal = AbortSignal.any([signal, calls.signal])
  const tools = buildChatTools(bodies, { request, turnId, abortSignal, readMedia }, pending)
  const metadata = createAnswerMetadata({ ...figures, model, timings: () => timings, now: Date.now })

  const { stream } = streamText({
    ...(trace && { telemetry: { integrations: trace.telemetry } }),
    model: createClientModel(models, model, {
      conversationKey: request.conversationKey,
      onServerEvent(event) {
        timings = readTimings(event) ?? timings
        trace?.noteTimings(timings)
      },
      onFailure(code) {
        failure = code
      },
      onPromptRefused() {
        const { refusedPrompts } = models.learnedOf(model)
        for (const { id } of unansweredPrompts(request.messages)) refusedPrompts.add(id)
      },
    }),
    ...(instructions && { instructions }),
    messages: history,
    temperature: model.temperature,
    maxOutputTokens: model.maxOutputTokens,
    ...(Object.keys(tools).length > 0 && { tools, stopWhen: [isStepCount(MAX_CHAT_STEPS), wasCutOff] }),
    repairToolCall: repairChatToolCall(request.repairData),
    abortSignal,
    maxRetries: 0,
    // Failures come in the stream; without this they are printed with the whole conversation.
    onError() {},
    async prepareStep({ stepNumber, messages }) {
      step = stepNumber
      await queue.reclaimTurnPlace(turnId, abortSignal)
      if (stepNumber === 0) return {}
      // The history has its pictures already, and those left out there must not come back.
      const added = messages.slice(history.length)
      const shown = attachScreenshotFollowUps(
        await attachGeneratedImageFollowUps(added, readMedia, canSeeImages),
        captures,
      )
      captures.clear()
      return {
        ...(shown !== added && { messages: [...history, ...shown] }),
        // The last step is for the answer: results that nobody sums up are of no use.
        ...(stepNumber === MAX_CHAT_STEPS - 1 && { toolChoice: 'none' }),
      }
    },
    async onToolExecutionEnd({ toolCall: { toolCallId, toolName }, toolOutput }) {
      await fillToolResultOutput(pending, toolCallId, toolOutput)
      const capture = toolOutput.type === 'tool-result' ? captureOf(toolName, toolOutput.output) : undefined
      if (capture && canSeeImages) captures.set(toolCallId, capture)
    },
  })
  try {
    await ready
    const messageId = `${turnId}-assistant`
    return await streamAnswer(stream.pipeThrough(withoutWrittenCalls(() => step === MAX_CHAT_STEPS - 1)), {
      messageId,
      tools,
      pending,
      metadata,
      signal,
      send,
      now: Date.now,
      failure: () => failure,
    })
  } finally {
    // After a failure the server may still be writing.
    calls.abort()
  }
}

/** Asked again, the model would run into the same limit, and what it called with half an input has failed. */
function wasCutOff({ steps }: { steps: readonly { finishReason: string }[] }): boolean {
  return steps.at(-1)?.finishReason === 'length'
}
