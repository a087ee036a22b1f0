/** What the hub told about models, kept on disk: each is asked for once on a computer, not at every start. */
import { readFileSync, writeFileSync } from 'node:fs'
import { z } from 'zod'
import { windowPattern } from '../../../common/lib/vram/modelArch.ts'
import type { GgufArch, LlamaCppVramInputs } from '../../../common/types/models.ts'

const CACHE_VERSION = 1

const number = z.number().optional()
const ArchSchema = z.object({
  architecture: z.string().optional(),
  blockCount: number,
  embeddingLength: number,
  feedForwardLength: number,
  contextLength: number,
  vocabSize: number,
  headCount: number,
  headCountKv: number,
  headCountKvByLayer: z.array(z.number()).optional(),
  keyLength: number,
  valueLength: number,
  slidingWindow: number,
  slidingWindowPattern: z.array(z.boolean()).optional(),
  fullAttentionInterval: number,
  kvLoraRank: number,
  keyLengthMla: number,
  keyLengthSwa: number,
  valueLengthSwa: number,
  sharedKvLayers: number,
  ssmInnerSize: number,
  ssmStateSize: number,
  ssmGroupCount: number,
  ssmConvKernel: number,
  nextnPredictLayers: number,
}) satisfies z.ZodType<GgufArch>
const InputsSchema = z.object({ arch: ArchSchema, weightsBytes: z.number(), mmprojBytes: z.number() })
const CacheFileSchema = z.object({ version: z.literal(CACHE_VERSION), models: z.record(z.string(), z.unknown()) })

/** Reads the file at the first question. An unusable file is an empty one, and a failed write only costs a request later. */
export function openInputsCache(path: string) {
  let models: Map<string, LlamaCppVramInputs> | undefined
  return {
    get: (name: string) => (models ??= readCache(path)).get(name),
    set(name: string, inputs: LlamaCppVramInputs): void {
      models ??= readCache(path)
      models.set(name, inputs)
      writeCache(path, models)
    },
  }
}

function readCache(path: string): Map<string, LlamaCppVramInputs> {
  try {
    const file = CacheFileSchema.parse(JSON.parse(readFileSync(path, 'utf8')))
    return new Map(
      Object.entries(file.models).flatMap(([name, entry]): [string, LlamaCppVramInputs][] => {
        const { data } = InputsSchema.safeParse(entry)
        if (!data) return []
        // An older release didn't know of every architecture which layers see the whole context.
        const arch = { slidingWindowPattern: windowPattern(data.arch), ...data.arch }
        return [[name, { ...data, arch }]]
      }),
    )
  } catch {
    return new Map()
  }
}

function writeCache(path: string, models: Map<string, LlamaCppVramInputs>): void {
  try {
    writeFileSync(path, JSON.stringify({ version: CACHE_VERSION, models: Object.fromEntries(models) }))
  } catch {
    // The answers stay in memory.
  }
}
