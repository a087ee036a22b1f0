/** The figures that travel with an answer: what the model client reports, what the server adds, what the machine did. */
import type { TextStreamPart, ToolSet } from 'ai'
import { z } from 'zod'
import { CHAT_ENERGY_ESTIMATES_ENABLED } from '../../common/lib/compute/figures.ts'
import { isRecord } from '../../common/lib/isRecord.ts'
import type { ChatModelConfig } from '../../common/types/chat.ts'
import type { ComputeWindowStats } from '../../common/types/compute.ts'
import type { LlamaCppTimings, ZmbxMetadata } from '../../common/types/message.ts'

/** Figures of the GPU that the device name points at; without a sampler there are none. */
export interface ComputeFigures {
  computeWindowSince?(sinceMs: number, deviceName?: string): ComputeWindowStats
  /** Nothing when it wasn't measured. */
  computeEnergyWhSince?(sinceMs: number, deviceName?: string): number | undefined
}

interface AnswerMetadataOptions extends ComputeFigures {
  model: ChatModelConfig
  /** The server's newest timings. */
  timings(): LlamaCppTimings | undefined
  now(): number
}

const TimingsSchema = z.object({
  cache_n: z.number(),
  prompt_n: z.number(),
  prompt_ms: z.number(),
  prompt_per_token_ms: z.number(),
  prompt_per_second: z.number(),
  predicted_n: z.number(),
  predicted_ms: z.number(),
  predicted_per_token_ms: z.number(),
  predicted_per_second: z.number(),
}) satisfies z.ZodType<LlamaCppTimings>

const SILENT_PARTS = new Set<string>(['text-delta', 'reasoning-delta', 'tool-input-delta', 'raw'])

/** What to send: the whole record, or nothing when it hasn't changed. */
export type AnswerMetadata = ReturnType<typeof createAnswerMetadata>

export function createAnswerMetadata({ model, timings, now, ...figures }: AnswerMetadataOptions) {
  const startedAt = now()
  const isLocal = model.backend !== 'cloud'
  const estimatesEnergy = CHAT_ENERGY_ESTIMATES_ENABLED && isLocal
  const deviceName = typeof model.trace?.deviceName === 'string' ? model.trace.deviceName : undefined
  let usage: ZmbxMetadata['usage']
  let cutOff: ZmbxMetadata['cutOff']
  /** Timings of the last call that has ended: a server's first figures for a call are a speed of a million tokens. */
  let measured: LlamaCppTimings | undefined
  let sent = ''

  function of({ part }: { part: TextStreamPart<ToolSet> }): ZmbxMetadata | undefined {
    if (SILENT_PARTS.has(part.type)) return undefined
    if (part.type === 'finish-step') {
      const { inputTokens, outputTokens } = part.usage
      usage = { inputTokens, outputTokens }
      measured = timings()
      cutOff = part.finishReason === 'length' ? whatWasFull(inputTokens, outputTokens) : undefined
      if (part.finishReason === 'content-filter') cutOff = 'filter'
    }
    return change(part.type === 'finish' ? part.totalUsage.outputTokens : undefined)
  }

  function atStop(): ZmbxMetadata | undefined {
    measured = timings()
    return change(undefined)
  }

  function whatWasFull(inputTokens = 0, outputTokens = 0): ZmbxMetadata['cutOff'] {
    // A model's own window may be smaller than the chosen one, so the answer's length tells more than that.
    if (isLocal && model.maxOutputTokens) return outputTokens < model.maxOutputTokens ? 'context' : 'length'
    const size = model.readiness?.contextSize
    return size && inputTokens + outputTokens >= size ? 'context' : 'length'
  }

  function change(outputTokens: number | undefined): ZmbxMetadata | undefined {
    const wattHours =
      estimatesEnergy && outputTokens ? figures.computeEnergyWhSince?.(startedAt, deviceName) : undefined
    const record: ZmbxMetadata = {
      model: model.readiness?.llmModelName ?? model.modelId,
      timestamp: startedAt,
      timings: measured,
      compute: isLocal ? figures.computeWindowSince?.(startedAt, deviceName) : undefined,
      energy: wattHours !== undefined && outputTokens ? { wattHours, outputTokens } : undefined,
      usage,
      cutOff,
    }
    const text = JSON.stringify(record)
    if (text === sent) return undefined
    sent = text
    return JSON.parse(text)
  }

  return { of, atStop }
}

/** The timings in one event of a llama.cpp server, if it has any. */
export function readTimings(event: unknown): LlamaCppTimings | undefined {
  return isRecord(event) && event.timings ? TimingsSchema.safeParse(event.timings).data : undefined
}
