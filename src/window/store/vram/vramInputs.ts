/**
 * What the memory estimate needs to know of llama.cpp models, each read once for the whole window. Reading takes a file, or
 * requests to the hub for a model that isn't downloaded, so it is done for a few at a time.
 */
import { defineStore } from 'pinia'
import { reactive } from 'vue'
import type { LlamaCppVramInputs } from '../../../common/types/models.ts'

export interface VramInputsTarget {
  /** The model, as the catalogue names it. */
  name: string
  downloaded: boolean
  mmproj?: string
}

const MAX_PARALLEL_READS = 3
/** A model that couldn't be read is read again after that, when somebody asks: the network may have been away. */
const RETRY_MS = 60_000

export const useVramInputs = defineStore('vramInputs', () => {
  const inputsByKey = reactive(new Map<string, LlamaCppVramInputs | null>())
  const requested = new Set<string>()
  const waiting: (() => Promise<void>)[] = []
  let running = 0

  /** Null for a model that couldn't be read; nothing for one that hasn't been read yet. */
  function inputsOf(target: VramInputsTarget): LlamaCppVramInputs | null | undefined {
    return inputsByKey.get(keyOf(target))
  }

  function request(target: VramInputsTarget): void {
    const key = keyOf(target)
    if (requested.has(key)) return
    requested.add(key)
    const { name, mmproj } = target
    waiting.push(async () => {
      const inputs = await hostApi.getLlamaCppVramInputs(name, mmproj).catch(() => null)
      inputsByKey.set(key, inputs)
      if (!inputs) setTimeout(() => requested.delete(key), RETRY_MS)
    })
    startReads()
  }

  function startReads(): void {
    while (running < MAX_PARALLEL_READS && waiting.length > 0) {
      running += 1
      void waiting.shift()!().finally(() => {
        running -= 1
        startReads()
      })
    }
  }

  return { inputsByKey, inputsOf, request }
})

/** Once it is downloaded, a model is another one: then its own file tells. */
function keyOf({ downloaded, name }: VramInputsTarget): string {
  return `${downloaded ? 'local' : 'remote'}:${name}`
}
