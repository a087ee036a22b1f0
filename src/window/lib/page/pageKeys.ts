/**
 * Page Up and Page Down turn the pages of what is read while the keyboard is in the prompt, or nowhere: the browser would turn
 * only those of the prompt itself.
 */
import { onMounted, onUnmounted, type Ref } from 'vue'

const DIRECTIONS: Record<string, number> = { PageUp: -1, PageDown: 1 }
/** The last line of a page is the first of the next. */
const PAGE = 0.9

export function usePageKeys(panel: Readonly<Ref<HTMLElement | null>>): void {
  function turn(event: KeyboardEvent): void {
    const direction = DIRECTIONS[event.key]
    const hasModifier = event.shiftKey || event.ctrlKey || event.altKey || event.metaKey
    if (!direction || hasModifier || event.defaultPrevented || !panel.value || !needsNoPages(event.target)) return
    event.preventDefault()
    panel.value.scrollBy({ top: direction * PAGE * panel.value.clientHeight, behavior: 'instant' })
  }

  onMounted(() => document.addEventListener('keydown', turn))
  onUnmounted(() => document.removeEventListener('keydown', turn))
}

function needsNoPages(target: EventTarget | null): boolean {
  if (target === document.body) return true
  return target instanceof HTMLElement && target.id === 'prompt-input' && target.scrollHeight <= target.clientHeight
}
