/**
 * Keeps a scrolling panel at its bottom while its content grows, until the user scrolls up. Growth is seen by size
 * observers, so it doesn't matter what grew: text, a picture that arrived, a block that was opened.
 */
import { ref, watch, type Ref } from 'vue'
import { wantsStillness } from './stillness.ts'

const FOLLOW_THRESHOLD_PX = 35
const SHOW_BUTTON_THRESHOLD_PX = 60

export interface StickToBottom {
  /** The panel follows its bottom. */
  following: Ref<boolean>
  /** The bottom is far enough away to offer a way back. */
  showScrollButton: Ref<boolean>
  scrollToBottom(smooth?: boolean): void
}

export function useStickToBottom(panel: Ref<HTMLElement | null | undefined>): StickToBottom {
  const following = ref(true)
  const showScrollButton = ref(false)
  let lastTop = 0

  function look(): void {
    const element = panel.value
    if (!element) return
    const distance = element.scrollHeight - (element.scrollTop + element.clientHeight)
    showScrollButton.value = distance > SHOW_BUTTON_THRESHOLD_PX
    if (distance <= FOLLOW_THRESHOLD_PX) following.value = true
    else if (element.scrollTop < lastTop - 1) following.value = false
    lastTop = element.scrollTop
  }

  function scrollToBottom(smooth = true): void {
    const element = panel.value
    if (!element) return
    following.value = true
    element.scrollTo({ top: element.scrollHeight, behavior: smooth && !wantsStillness() ? 'smooth' : 'instant' })
  }

  const sizes = new ResizeObserver(() => {
    // At once: a smooth scroll for each token would start over and over again.
    if (following.value) scrollToBottom(false)
    else look()
  })
  const children = new MutationObserver((changes) => {
    for (const { addedNodes, removedNodes } of changes) {
      for (const node of addedNodes) if (node instanceof Element) sizes.observe(node)
      for (const node of removedNodes) if (node instanceof Element) sizes.unobserve(node)
    }
  })

  watch(
    panel,
    (element, _before, onCleanup) => {
      if (!element) return
      lastTop = 0
      sizes.observe(element)
      for (const child of element.children) sizes.observe(child)
      children.observe(element, { childList: true })
      element.addEventListener('scroll', look, { passive: true })
      onCleanup(() => {
        children.disconnect()
        sizes.disconnect()
        element.removeEventListener('scroll', look)
      })
    },
    { immediate: true, flush: 'post' },
  )

  return { following, showScrollButton, scrollToBottom }
}
