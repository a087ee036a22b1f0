/**
 * The text size of the transcript, one of thirteen; what each comes to is drawn by the look. Part of the chat settings
 * store.
 */
import { computed, ref } from 'vue'

const LARGEST = 12

export function setUpTextSize() {
  /** The transcript carries it as `data-text`. */
  const textSize = ref(1)
  const step = (by: number) => void (textSize.value = Math.min(LARGEST, Math.max(0, textSize.value + by)))
  return {
    textSize,
    isMaxSize: computed(() => textSize.value === LARGEST),
    isMinSize: computed(() => textSize.value === 0),
    increaseFontSize: () => step(1),
    decreaseFontSize: () => step(-1),
  }
}
