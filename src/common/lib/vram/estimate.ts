/**
 * How many bytes of graphics memory the llama.cpp server needs for a model at a context size. The server puts every layer on
 * the GPU and loads the file whole, so the weights take what the file takes.
 */
import type { LlamaCppVramInputs } from '../../types/models.ts'
import {
  DEFAULT_N_UBATCH,
  kvEstimate,
  mambaRecurrentStateBytes,
  mtpDraftKvBytes,
  type KvPath,
  type LlamaCppRuntime,
} from './kvCache.ts'

interface EstimateInput extends LlamaCppRuntime, Omit<LlamaCppVramInputs, 'mmprojBytes'> {
  mmprojBytes?: number
}

interface LlamaCppVramEstimate {
  /** With the projector. */
  weightsBytes: number
  kvCacheBytes: number
  recurrentStateBytes: number
  computeBufferBytes: number
  /** The working set of the prediction head; 0 when it isn't used. */
  mtpBytes: number
  totalBytes: number
  kvPath: KvPath
}

/** The prediction head's share of the weights that drafting holds a second time. */
const MTP_SPEC_WEIGHT_FRACTION = 0.25
const COMPUTE_BUFFER_SAFETY = 1.15

export function estimateLlamaCppVram(input: EstimateInput): LlamaCppVramEstimate {
  const { arch, nParallel = 1, mtp, mmprojBytes = 0 } = input
  const kv = kvEstimate(arch, input)
  const recurrentStateBytes = mambaRecurrentStateBytes(arch, nParallel)
  // A hybrid's cache comes with its recurrent state, which has a line of its own here.
  const kvCacheBytes = kv.path === 'hybrid' ? Math.max(0, kv.bytes - recurrentStateBytes) : kv.bytes
  // However many sequences there are: of each the server works out one word at a time.
  const computeBufferBytes = estimateComputeBufferBytes(arch, { nUbatch: input.nUbatch })
  const fileBytes = Math.max(0, input.weightsBytes)
  const weightsBytes = fileBytes + Math.max(0, mmprojBytes)
  const mtpBytes =
    mtp && (arch.nextnPredictLayers ?? 0) > 0
      ? Math.trunc(mtpDraftKvBytes(arch, input) + MTP_SPEC_WEIGHT_FRACTION * fileBytes)
      : 0
  return {
    weightsBytes,
    kvCacheBytes,
    recurrentStateBytes,
    computeBufferBytes,
    mtpBytes,
    kvPath: kv.path,
    totalBytes: weightsBytes + kvCacheBytes + recurrentStateBytes + computeBufferBytes + mtpBytes,
  }
}

/** Doesn't grow with the context. Each further sequence adds a plane of one figure for each word and token of a batch. */
export function estimateComputeBufferBytes(
  { vocabSize = 0, embeddingLength = 0 }: LlamaCppVramInputs['arch'],
  { nUbatch = DEFAULT_N_UBATCH, nParallel = 1 }: Pick<LlamaCppRuntime, 'nUbatch' | 'nParallel'> = {},
): number {
  if (vocabSize <= 0 || embeddingLength <= 0) return 0
  const batch = Math.max(1, nUbatch)
  const scratch = 4 * embeddingLength * batch * 4
  const plane = vocabSize * batch * 4
  return Math.trunc((scratch + plane * Math.max(0, nParallel - 1)) * COMPUTE_BUFFER_SAFETY)
}
