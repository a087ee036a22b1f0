/**
 * Which mode's presets are on show. They come and go with a short delay, so that the pointer can pass by, and travel to
 * them.
 */
import { onScopeDispose, ref, watch } from 'vue'
import type { ModeType } from '../../../common/types/preset.ts'

const PICKER_OPEN_DELAY = 80
const PICKER_CLOSE_DELAY = 150

export function useOpenPicker(isBlocked: () => boolean) {
  const openMode = ref<ModeType | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined

  /** Every wish takes the place of the one before. */
  function turnTo(mode: ModeType | null, delay: number): void {
    clearTimeout(timer)
    if (delay > 0) timer = setTimeout(turnTo, delay, mode, 0)
    else if (!mode || !isBlocked()) openMode.value = mode
  }

  watch(isBlocked, (blocked) => blocked && turnTo(null, 0))
  onScopeDispose(() => clearTimeout(timer))

  return {
    openMode,
    open: (mode: ModeType) => turnTo(mode, 0),
    openSoon: (mode: ModeType) => turnTo(mode, PICKER_OPEN_DELAY),
    close: () => turnTo(null, 0),
    closeSoon: () => turnTo(null, PICKER_CLOSE_DELAY),
    /** Takes back a wish that hasn't come true. */
    stay: () => clearTimeout(timer),
  }
}
