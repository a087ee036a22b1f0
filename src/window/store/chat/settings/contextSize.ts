/**
 * Keeps the context size within what the model and the partner's retrieval mode allow. Each write is answered at once, so
 * that a size the user types can be told from one that was bounded here. Part of the chat settings store.
 */
import { watch } from 'vue'
import { boundContextSize } from './inference.ts'
import type { LiveSettings } from './live.ts'

export function keepContextSizeInBounds({ settings, inference }: LiveSettings, isLoading: () => boolean): void {
  let isAdjusting = false

  watch(
    [
      () => settings.contextSize,
      () => inference.value.maxContextSizeFromModel,
      () => inference.value.enforceKmContextFloor,
      () => settings.backend,
    ],
    ([size], [sizeBefore]) => {
      if (isAdjusting || isLoading() || settings.backend === 'cloud') return
      if (size !== sizeBefore) {
        settings.requestedContextSize = size
        if (settings.ragMode === 'trevaneKm') settings.stashedStandardContextSize = null
      }
      isAdjusting = true
      settings.contextSize = boundContextSize(settings.requestedContextSize, inference.value)
      isAdjusting = false
    },
    { flush: 'sync' },
  )

  watch(
    () => settings.ragMode,
    (mode) => {
      const size = settings.stashedStandardContextSize
      if (isLoading() || mode !== 'standard' || size === null) return
      settings.stashedStandardContextSize = null
      settings.contextSize = size
    },
    { flush: 'sync' },
  )
}
