/**
 * How much memory the llama.cpp server's KV cache takes. Models differ most here, so there is a formula for each layout:
 * latent attention, hybrids with state-space layers, sliding windows, and plain grouped queries with heads by layer.
 */
import type { GgufArch } from '../../types/models.ts'
import { canEstimateKv } from './modelArch.ts'

/** How the server is started. */
export interface LlamaCppRuntime {
  /** In tokens. */
  contextSize: number
  /** Element type of the KV cache. */
  cacheTypeKv?: string
  flashAttention?: boolean
  /** Sequences served side by side. */
  nParallel?: number
  /** One cache shared by all of them. */
  kvUnified?: boolean
  /** Tokens in a physical batch. */
  nUbatch?: number
  /** Layers with a sliding window keep the whole context all the same. */
  swaFull?: boolean
  /** Drafts tokens with the model's own prediction head. */
  mtp?: boolean
}

/** The layout that was found; `none` when nothing could be estimated. */
export type KvPath = 'mla' | 'hybrid' | 'swa' | 'gqa' | 'none'

interface KvEstimate {
  bytes: number
  path: KvPath
}

export const DEFAULT_N_UBATCH = 512
const CELLS_AT_ONCE = 256
const DEFAULT_HEAD_WIDTH = 128
const DEFAULT_ROTARY_WIDTH = 64

/** By element: some types store blocks of 32 elements with a scale. */
const cacheTypeBytes = new Map([
  ['f32', 4],
  ['f16', 2],
  ['bf16', 2],
  ['q8_0', 34 / 32],
  ['q5_1', 24 / 32],
  ['q5_0', 22 / 32],
  ['q4_1', 20 / 32],
  ['q4_0', 18 / 32],
  ['iq4_nl', 18 / 32],
])

/** Their files count the prediction head's layers among the model's, though the server keeps those in a cache of their own. */
const headOutsideTargetKv = new Set([
  'qwen3next',
  'qwen35',
  'qwen35moe',
  'minimax-01',
  'nemotron_h',
  'nemotron_h_moe',
  'glm-dsa',
  'deepseek32',
  'glm5next',
  'glm5-next',
  'step35',
  'hy_v3',
  'mimo2',
])

export function kvBytesPerElem(cacheType?: string): number {
  return cacheTypeBytes.get(cacheType?.trim().toLowerCase() ?? 'f16') ?? 2
}

export function padKvCells(cells: number): number {
  return cells <= 0 ? 0 : Math.ceil(cells / CELLS_AT_ONCE) * CELLS_AT_ONCE
}

function targetKvExcludesNextn({ architecture = '', nextnPredictLayers, ...arch }: GgufArch): boolean {
  if (!nextnPredictLayers) return false
  return isHybrid(arch) || headOutsideTargetKv.has(architecture.trim().toLowerCase())
}

export function kvEstimate(arch: GgufArch, runtime: LlamaCppRuntime): KvEstimate {
  if (!canEstimateKv(arch) || runtime.contextSize <= 0) return { bytes: 0, path: 'none' }
  const cache = settleCache(arch, runtime)
  // With more heads it is an older file, and the server keeps all their keys and values.
  if (arch.kvLoraRank !== undefined && (arch.headCountKv ?? 1) <= 1)
    return { bytes: latentBytes(arch, arch.kvLoraRank, cache), path: 'mla' }
  const { cells } = cache
  if (isHybrid(arch)) {
    const attention = attentionLayers(cache.allLayers, arch.fullAttentionInterval) * cells * layerBytes(arch, cache)
    return { bytes: Math.trunc(attention) + mambaRecurrentStateBytes(arch, runtime.nParallel), path: 'hybrid' }
  }
  if (arch.slidingWindow !== undefined && arch.slidingWindow > 0) {
    return { bytes: windowBytes(arch, arch.slidingWindow, cache, runtime), path: 'swa' }
  }
  const cell = sumOverLayers(cache.layers, (layer) => layerBytes(arch, cache, layer))
  return { bytes: Math.trunc(cells * cell), path: 'gqa' }
}

/** The state of the layers that keep a summary in place of a cache; it doesn't grow with the context. */
export function mambaRecurrentStateBytes(arch: GgufArch, slots = 1, extraSequences = 0): number {
  const {
    blockCount,
    ssmInnerSize: inner,
    ssmStateSize: state,
    ssmGroupCount: groups,
    ssmConvKernel: kernel,
    fullAttentionInterval,
  } = arch
  const isKnown = [blockCount, inner, state, groups, kernel, fullAttentionInterval].every(
    (figure) => figure !== undefined,
  )
  if (!isKnown) return 0
  const layers = Math.max(0, blockCount! - (arch.nextnPredictLayers ?? 0))
  const recurrentLayers = layers - attentionLayers(layers, fullAttentionInterval)
  const convolution = Math.max(0, kernel! - 1) * (inner! + 2 * groups! * state!)
  const sequences = Math.max(1, slots) * Math.max(1, 1 + extraSequences)
  return Math.trunc(Math.max(0, recurrentLayers) * (convolution + state! * inner!) * 4 * sequences)
}

/** The cache of the model's own prediction head. */
export function mtpDraftKvBytes(arch: GgufArch, { contextSize, cacheTypeKv }: LlamaCppRuntime): number {
  const { nextnPredictLayers = 0, keyLength, valueLength } = arch
  const heads = arch.headCountKv ?? arch.headCount
  if (nextnPredictLayers <= 0 || !heads || keyLength === undefined || valueLength === undefined || contextSize <= 0)
    return 0
  const element = Math.max(kvBytesPerElem(cacheTypeKv), 2)
  return Math.trunc(nextnPredictLayers * heads * (keyLength * element + valueLength * element) * contextSize)
}

/** What the formulas share. */
interface Cache {
  /** Places for tokens, of all sequences together. */
  cells: number
  cellsPerStream: number
  streams: number
  slots: number
  isUnified: boolean
  keyElement: number
  valueElement: number
  allLayers: number
  /** The number of layers that hold keys and values of their own. */
  layers: number
}

function settleCache(arch: GgufArch, runtime: LlamaCppRuntime): Cache {
  const { contextSize, cacheTypeKv, flashAttention = true, nParallel = 1, kvUnified: isUnified = true } = runtime
  const slots = Math.max(1, nParallel)
  const streams = isUnified ? 1 : slots
  const padded = padKvCells(contextSize)
  const cellsPerStream = isUnified ? padded : padKvCells(Math.floor(padded / slots))
  const keyElement = kvBytesPerElem(cacheTypeKv)
  const blocks = arch.blockCount ?? 0
  const allLayers = targetKvExcludesNextn(arch) ? Math.max(1, blocks - arch.nextnPredictLayers!) : blocks
  return {
    cells: cellsPerStream * streams,
    cellsPerStream,
    streams,
    slots,
    isUnified,
    keyElement,
    // The server compresses values only with flash attention.
    valueElement: flashAttention ? keyElement : Math.max(keyElement, 2),
    allLayers,
    layers: Math.max(1, allLayers - (arch.sharedKvLayers ?? 0)),
  }
}

/** Keys only: the latent holds the values, too. */
function latentBytes(arch: GgufArch, latentRank: number, { cells, keyElement, layers }: Cache): number {
  const heads = arch.headCountKv || 1
  const keyWidth = arch.keyLength ?? latentRank + (arch.keyLengthMla || DEFAULT_ROTARY_WIDTH)
  const { headCountKvByLayer: byLayer } = arch
  const holding = byLayer
    ? Math.max(
        1,
        sumOverLayers(layers, (layer) => ((byLayer[layer] ?? heads) > 0 ? 1 : 0)),
      )
    : layers
  return Math.trunc(holding * cells * heads * keyWidth * keyElement)
}

function windowBytes(
  arch: GgufArch,
  window: number,
  cache: Cache,
  { nUbatch = DEFAULT_N_UBATCH, swaFull }: LlamaCppRuntime,
): number {
  const { cells, cellsPerStream, streams, slots, isUnified, layers } = cache
  const ownCells = padKvCells(window * (isUnified ? slots : 1) + Math.max(0, nUbatch))
  const windowCells = swaFull ? cells : Math.min(cellsPerStream, ownCells) * streams
  const windowArch: GgufArch = {
    ...arch,
    keyLength: arch.keyLengthSwa ?? arch.keyLength,
    valueLength: arch.valueLengthSwa ?? arch.valueLength,
  }
  const { slidingWindowPattern: pattern } = arch
  if (pattern) {
    return Math.trunc(
      sumOverLayers(layers, (layer) =>
        pattern[layer] ? layerBytes(windowArch, cache, layer) * windowCells : layerBytes(arch, cache, layer) * cells,
      ),
    )
  }
  const globalLayers = Math.max(1, Math.floor(layers / 4))
  return Math.trunc(
    globalLayers * cells * layerBytes(arch, cache) +
      (layers - globalLayers) * windowCells * layerBytes(windowArch, cache),
  )
}

/** Bytes that one layer keeps for one cell; without a layer, for a usual one. */
function layerBytes(arch: GgufArch, { keyElement, valueElement }: Cache, layer?: number): number {
  const usualHeads = arch.headCountKv ?? arch.headCount ?? 1
  const heads = (layer === undefined ? undefined : arch.headCountKvByLayer?.[layer]) ?? usualHeads
  const headWidth = arch.embeddingLength && arch.headCount ? arch.embeddingLength / arch.headCount : DEFAULT_HEAD_WIDTH
  return heads * (arch.keyLength ?? headWidth) * keyElement + heads * (arch.valueLength ?? headWidth) * valueElement
}

function isHybrid({ ssmInnerSize, fullAttentionInterval }: GgufArch): boolean {
  return ssmInnerSize !== undefined && fullAttentionInterval !== undefined
}

/** The number of layers with attention in a hybrid, whose other layers are recurrent. */
function attentionLayers(layers: number, interval = 0): number {
  return interval > 0 ? Math.ceil(layers / interval) : layers
}

function sumOverLayers(layers: number, figure: (layer: number) => number): number {
  let sum = 0
  for (let layer = 0; layer < layers; layer += 1) sum += figure(layer)
  return sum
}
