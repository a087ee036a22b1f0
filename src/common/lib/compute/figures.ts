/** The machine's figures as people read them, and what a conversation's energy costs. */
import type { GpuSample } from '../../types/compute.ts'
import type { ZmbxUiMessage } from '../../types/message.ts'

export const ENERGY_PRICE_USD_PER_KWH = 0.35
/** Off: no answer stores or shows its energy. */
export const CHAT_ENERGY_ESTIMATES_ENABLED = true
/** With at least this much memory of its own a GPU is a card, not a part of the processor. */
export const DISCRETE_DEDICATED_MIB = 3072

const UNKNOWN = '—'
const TRADEMARKS = /\((?:r|tm|c)\)/gi

interface DetailSection {
  title: string
  rows: { label: string; value: string }[]
}

interface ConversationEnergyEstimate {
  measuredTurns: number
  energyWh: number
  outputTokens: number
  costUsd: number
  costPerMillionOutputTokensUsd: number
}

export function formatMib(mib: number): string {
  if (!Number.isFinite(mib)) return UNKNOWN
  return mib >= 1024 ? `${(mib / 1024).toFixed(1)} GB` : `${Math.round(mib)} MB`
}

function formatPct(percent: number): string {
  return Number.isFinite(percent) ? `${Math.round(percent)}%` : UNKNOWN
}

export function formatEnergyWh(wattHours: number): string {
  if (!Number.isFinite(wattHours)) return UNKNOWN
  if (wattHours < 0.01) return `${(wattHours * 1000).toFixed(1)} mWh`
  return `${wattHours.toFixed(wattHours < 1 ? 3 : 2)} Wh`
}

export function formatUsd(dollars: number): string {
  if (!Number.isFinite(dollars)) return UNKNOWN
  return `$${dollars.toFixed(dollars < 0.01 ? 4 : dollars < 1 ? 3 : 2)}`
}

export function displayGpuName(name: string): string {
  return name.replace(TRADEMARKS, '').replace(/\s+/g, ' ').trim()
}

/** Tools write the name of one GPU longer or shorter. */
export function namesOverlap(one: string, other: string): boolean {
  const [a, b] = [one.trim().toLowerCase(), other.trim().toLowerCase()]
  return a !== '' && b !== '' && (a.includes(b) || b.includes(a))
}

/**
 * The GPU that a figure is about: the one that the hint names, else the largest card, however idle it looks, else the one
 * with the most memory in use.
 */
export function pickPrimaryGpu(gpus: readonly GpuSample[], hint?: string): GpuSample | undefined {
  const named = hint === undefined ? undefined : gpus.find(({ name }) => namesOverlap(name, hint))
  const cards = gpus.filter(({ dedicatedTotalMiB = 0 }) => dedicatedTotalMiB >= DISCRETE_DEDICATED_MIB)
  return named ?? largest(cards, 'dedicatedTotalMiB') ?? largest(gpus, 'memUsedMiB')
}

/** The GPU with the largest figure; of equals the first. */
function largest(gpus: readonly GpuSample[], figure: 'dedicatedTotalMiB' | 'memUsedMiB'): GpuSample | undefined {
  return gpus.toSorted((one, other) => (other[figure] ?? 0) - (one[figure] ?? 0))[0]
}

export function computeDetailSections(
  gpu: GpuSample | undefined,
  host: { memUsedMiB: number; memTotalMiB: number },
): DetailSection[] {
  const rows = gpu ? gpuRows(gpu) : []
  return [
    ...(gpu && rows.length > 0 ? [{ title: displayGpuName(gpu.name) || 'GPU', rows }] : []),
    { title: 'System', rows: memoryRow('RAM', host.memUsedMiB, host.memTotalMiB) },
  ]
}

function gpuRows(gpu: GpuSample): DetailSection['rows'] {
  const split = [
    ...memoryRow('Dedicated', gpu.dedicatedUsedMiB, gpu.dedicatedTotalMiB),
    ...memoryRow('Shared', gpu.sharedUsedMiB, gpu.sharedTotalMiB),
  ]
  const row = (label: string, figure: number | undefined, format: (value: number) => string) =>
    figure === undefined ? [] : [{ label, value: format(figure) }]
  return [
    // The whole figure would say the same as the card's own memory again.
    ...(split.length > 0 || gpu.memUsedMiB === undefined
      ? split
      : memoryRow('Memory', gpu.memUsedMiB, gpu.memTotalMiB)),
    ...row('Load', gpu.utilPct, formatPct),
    ...row('Clock', gpu.freqMHz, (value) => `${Math.round(value)} MHz`),
    ...row('Power', gpu.powerW, (value) => `${value.toFixed(1)} W`),
  ]
}

function memoryRow(label: string, used: number | undefined, total: number | undefined): DetailSection['rows'] {
  if (used === undefined && total === undefined) return []
  return [{ label, value: formatMib(used ?? 0) + (total === undefined ? '' : ` / ${formatMib(total)}`) }]
}

/** Counts the answers whose energy was measured; nothing without any. */
export function estimateConversationEnergy(
  messages: readonly Pick<ZmbxUiMessage, 'role' | 'metadata'>[],
): ConversationEnergyEstimate | undefined {
  const turns = messages.flatMap(({ role, metadata }) =>
    role === 'assistant' && metadata?.energy && metadata.energy.outputTokens > 0 ? [metadata.energy] : [],
  )
  if (turns.length === 0) return undefined
  const energyWh = turns.reduce((sum, { wattHours }) => sum + Math.max(0, wattHours), 0)
  const outputTokens = turns.reduce((sum, turn) => sum + turn.outputTokens, 0)
  const costUsd = (energyWh / 1000) * ENERGY_PRICE_USD_PER_KWH
  return {
    measuredTurns: turns.length,
    energyWh,
    outputTokens,
    costUsd,
    costPerMillionOutputTokensUsd: (costUsd / outputTokens) * 1_000_000,
  }
}
