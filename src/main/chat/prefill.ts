/**
 * Has a model read the beginning of prompts to come: its server remembers that, and answers them sooner. The request is made as
 * a turn's is, since one tool more or another letter would make it another beginning.
 */
import { streamText } from 'ai'
import type { ChatTurnRequest } from '../../common/types/chat.ts'
import { describeChatError } from './describeChatError.ts'
import type { ChatModels } from './model/chatModels.ts'
import { createClientModel } from './model/clientModel.ts'
import { buildToolSet } from './tools/toolSet.ts'

export type PromptBeginning = Pick<ChatTurnRequest, 'model' | 'tools'> & { systemPrompt: string }

/** Settles once it has been read; fails when the signal fires before. */
export async function prefill(
  models: ChatModels,
  { model, tools, systemPrompt }: PromptBeginning,
  signal: AbortSignal,
): Promise<void> {
  const neverRun = () => () => undefined
  const { stream } = streamText({
    model: createClientModel(models, model),
    instructions: systemPrompt,
    prompt: '.',
    ...(tools.length > 0 && {
      tools: buildToolSet(tools, { abortSignal: signal, pending: new Map() }, neverRun),
    }),
    maxOutputTokens: 1,
    abortSignal: signal,
    maxRetries: 0,
    onError() {},
  })
  for await (const part of stream) if (part.type === 'error') throw new Error(describeChatError(part.error).text)
  signal.throwIfAborted()
}
