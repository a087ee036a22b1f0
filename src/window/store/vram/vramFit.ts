/**
 * Whether llama.cpp models fit the graphics card that the server is set to use. Judging is cheap, so it follows every
 * change of the context size and of the card.
 */
import { computed, toValue, watch, type ComputedRef, type MaybeRefOrGetter } from 'vue'
import { estimateLlamaCppVram } from '../../../common/lib/vram/estimate.ts'
import {
  emptyCardBudgetBytes,
  REFERENCE_CONTEXT_TOKENS,
  vramFitLevel,
  type VramFitLevel,
  type VramFitVerdict,
} from '../../../common/lib/vram/fit.ts'
import { mibToBytes } from '../../../common/lib/vram/units.ts'
import type { LlamaCppVramInputs } from '../../../common/types/models.ts'
import type { LlmModel } from '../chat/settings/models.ts'
import { useTextInference } from '../chat/textInference.ts'
import { useComputeMetrics } from './computeMetrics.ts'
import { useVramInputs, type VramInputsTarget } from './vramInputs.ts'

/** The server is ready for so many sequences unless it is told otherwise, and keeps windows and states for each. */
const SERVER_SLOTS = 4

/** The least that must be known of a model to judge it. */
export interface VramFitTarget extends VramInputsTarget {
  llamaCppArgs?: string
  maxContextSize?: number
}

interface CardBudget {
  totalBytes: number
  /** Free at this moment; shown, and no part of the verdict. */
  availableBytes: number
  usableBytes: number
}

interface VramFitPoint {
  contextTokens: number
  /** What doesn't grow with the context. */
  baseBytes: number
  contextBytes: number
  totalBytes: number
  level: VramFitLevel
}

interface VramFitSummary extends CardBudget {
  level: VramFitLevel
  current: VramFitPoint
  reference: VramFitPoint
  max: VramFitPoint
}

/** A model of the chat store, when the estimate can judge it. Others must never be read. */
export function llamaCppFitTarget(model: LlmModel | undefined): LlmModel | undefined {
  return model?.type === 'llamaCPP' ? model : undefined
}

/** Follows the target, or without one the active model of the chat. */
export function useLlamaCppVramFit(target?: MaybeRefOrGetter<VramFitTarget | undefined>): {
  summary: ComputedRef<VramFitSummary | null>
  verdict: ComputedRef<VramFitVerdict | null>
} {
  const chat = useTextInference()
  const card = useCardBudget()
  const { inputsOf, request } = useVramInputs()
  const model = computed(() => {
    if (target !== undefined) return toValue(target)
    return chat.backend === 'llamaCPP'
      ? chat.llmModels.find(({ active, type }) => active && type === 'llamaCPP')
      : undefined
  })
  watch(model, (now) => now && request(now), { immediate: true })

  const summary = computed(() => {
    const inputs = model.value && inputsOf(model.value)
    return model.value && inputs && card.value ? summarize(model.value, inputs, card.value, chat.contextSize) : null
  })
  const verdict = computed(() => {
    if (summary.value) return summary.value.level
    return model.value && card.value && inputsOf(model.value) === null ? 'unknown' : null
  })
  return { summary, verdict }
}

/** For lists: null while a model is being read, and then it must stay in the list. */
export function useVramFitLevels(): { levelOf(target: VramFitTarget | undefined): VramFitVerdict | null } {
  const chat = useTextInference()
  const card = useCardBudget()
  const { inputsOf, request } = useVramInputs()
  return {
    levelOf(target) {
      if (!target) return null
      request(target)
      const inputs = inputsOf(target)
      if (!card.value || inputs === undefined) return null
      return inputs === null ? 'unknown' : summarize(target, inputs, card.value, chat.contextSize).level
    },
  }
}

/** Of the card that llama.cpp is set to use; nothing while no figures are known. */
function useCardBudget(): ComputedRef<CardBudget | undefined> {
  const chat = useTextInference()
  const metrics = useComputeMetrics()
  return computed(() => {
    const gpu = metrics.gpuFor(chat.getDeviceNameForBackend('llamaCPP'))
    if (!gpu?.memTotalMiB) return undefined
    const totalBytes = mibToBytes(gpu.memTotalMiB)
    const availableBytes = Math.max(0, totalBytes - mibToBytes(gpu.memUsedMiB ?? 0))
    return { totalBytes, availableBytes, usableBytes: emptyCardBudgetBytes(totalBytes) }
  })
}

function summarize(
  target: VramFitTarget,
  inputs: LlamaCppVramInputs,
  card: CardBudget,
  contextSize: number,
): VramFitSummary {
  const { maxContextSize, llamaCppArgs = '' } = target
  const mtp = llamaCppArgs.includes('draft-mtp')
  const pointAt = (contextTokens: number): VramFitPoint => {
    const runtime = { contextSize: contextTokens, nParallel: SERVER_SLOTS, mtp }
    const { weightsBytes: baseBytes, totalBytes } = estimateLlamaCppVram({ ...inputs, ...runtime })
    return {
      contextTokens,
      baseBytes,
      contextBytes: totalBytes - baseBytes,
      totalBytes,
      level: vramFitLevel(totalBytes, card.usableBytes),
    }
  }
  const current = pointAt(Math.min(contextSize, maxContextSize ?? Infinity))
  return {
    ...card,
    level: current.level,
    current,
    reference: pointAt(REFERENCE_CONTEXT_TOKENS),
    max: pointAt(maxContextSize ?? contextSize),
  }
}
