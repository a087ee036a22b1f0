/** Short titles for conversations, made by a model of the user's choice in a single call. */
import { randomUUID } from 'node:crypto'
import { setTimeout as delay } from 'node:timers/promises'
import { streamText } from 'ai'
import { templateWithoutThinking } from '../../common/lib/chat/sampling.ts'
import { ChatSummarizeRequestSchema, type ChatModelConfig } from '../../common/types/chat.ts'
import { parseArgument } from '../kernel/wire/answers.ts'
import type { ChatTurnDeps } from './deps.ts'
import { describeChatError } from './describeChatError.ts'
import { createClientModel } from './model/clientModel.ts'

const PROMPT = 'Summarize this conversation in 5 words or less. Output only the summary, no quotes, no punctuation.'
const MAX_TOKENS = 24
const MAX_WORDS = 5
/** Nobody can stop a title, and a server that hangs would keep the place from everybody behind it. */
const LONGEST_WAIT_MS = 180_000
/** Nothing has to be loaded again for a provider, which may let its askers wait. */
const CLOUD_PAUSE = { onUserWait() {}, onRequeued() {}, readyAgain: async () => {} }

export function createSummaries({
  models,
  readiness,
  queue,
  tracing,
}: Pick<ChatTurnDeps, 'models' | 'readiness' | 'queue' | 'tracing'>) {
  /** An empty text when the model had nothing to say. */
  return async function summarizeConversationText(submitted: unknown): Promise<string> {
    const { messagesText, model } = parseArgument(ChatSummarizeRequestSchema, submitted)
    const load = model.backend === 'cloud' ? undefined : model.readiness
    const runId = `summarize-${randomUUID()}`
    const request = {
      runId,
      // Of two that wait for their provider at once, each has its own place to give up and take back.
      conversationKey: runId,
      needsGpu: load !== undefined,
      joinsTurnQueue: true,
      work: 'summary' as const,
      ...(model.backend === 'cloud' && { pause: CLOUD_PAUSE }),
    }
    return queue.during(request, undefined, async () => {
      if (load) await readiness.ensureChatBackendReady(load, { remember: false, skipGpuAdmission: true })
      const config = {
        ...model,
        maxOutputTokens: MAX_TOKENS,
        chatTemplateKwargs: templateWithoutThinking(model.chatTemplateKwargs),
      }
      const reply = await readReply(`${PROMPT}\n\n${messagesText}`, config, runId)
      return reply.trim().split(/\s+/).slice(0, MAX_WORDS).join(' ')
    })
  }

  async function readReply(prompt: string, config: ChatModelConfig, conversationKey: string): Promise<string> {
    const late = new AbortController()
    const isOver = new AbortController()
    void delay(LONGEST_WAIT_MS, undefined, { signal: isOver.signal }).then(
      () => late.abort(),
      () => {},
    )
    const trace = tracing?.chatRun({ context: config.trace })
    let failure: string | undefined
    const { stream } = streamText({
      ...(trace && { telemetry: { integrations: trace.telemetry } }),
      model: createClientModel(models, config, config.backend === 'cloud' ? { conversationKey } : {}),
      prompt,
      temperature: config.temperature,
      maxOutputTokens: MAX_TOKENS,
      abortSignal: late.signal,
      maxRetries: 0,
      onError() {},
    })
    let reply = ''
    try {
      for await (const part of stream) {
        if (part.type === 'text-delta') reply += part.text
        if (part.type !== 'error') continue
        failure = await models.withoutKey(describeChatError(part.error).text, config)
        throw new Error(failure)
      }
    } finally {
      isOver.abort()
      trace?.end(late.signal.aborted ? 'Stopped' : failure)
    }
    return reply
  }
}
