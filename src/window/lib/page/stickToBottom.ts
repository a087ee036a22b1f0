/**
 * Keeps a scrolling panel at its bottom while its content grows, until the user scrolls up. Growth is seen by size
 * observers, so it doesn't matter what grew: text, a picture that arrived, a block that was opened. Who has scrolled up
 * keeps the line in sight that they read, also with larger letters or in a narrower window; who opens a long block, its head.
 */
import { ref, watch, type Ref } from 'vue'
import { wantsStillness } from './stillness.ts'

const FOLLOW_THRESHOLD_PX = 35
const SHOW_BUTTON_THRESHOLD_PX = 60
/** Less than a line, so that no text is passed over. */
const SEARCH_STEP_PX = 12

interface StickToBottom {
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
  let lastHeight = 0
  /** What is read: the first thing in sight that isn't higher than the panel, and how far below its edge it stands. */
  let place: { element: Element; below: number } | undefined
  /** What the user has pressed, until something grows. */
  let pressed: Element | null = null

  function findPlace(element: HTMLElement): typeof place {
    const { top, left, width, height } = element.getBoundingClientRect()
    for (let below = 0; below < height / 2; below += SEARCH_STEP_PX) {
      const found = document.elementFromPoint(left + width / 2, top + below)
      const at = found && element.contains(found) ? found.getBoundingClientRect() : undefined
      if (found && at && at.height < height) return { element: found, below: at.top - top }
    }
    return undefined
  }

  /** The browser does so by itself, but not where margins or sizes of text have changed as well. */
  function keepPlace(element: HTMLElement): void {
    if (!place?.element.isConnected) return
    const below = place.element.getBoundingClientRect().top - element.getBoundingClientRect().top
    if (Math.abs(below - place.below) >= 1) element.scrollTop += below - place.below
  }

  function remember({ scrollTop, scrollHeight }: HTMLElement): void {
    lastTop = scrollTop
    lastHeight = scrollHeight
  }

  function look(): void {
    const element = panel.value
    if (!element) return
    const end = element.scrollHeight - element.clientHeight
    // Content that has become shorter ends above what was seen: the browser has scrolled up to its end, not the user.
    const isShorter = element.scrollHeight < lastHeight
    if (isShorter && element.scrollTop >= end - 1) keepPlace(element)
    // The same with a panel that has become higher, such as when a long question has left its field.
    const seenEnd = lastHeight - element.clientHeight
    const distance = end - element.scrollTop
    showScrollButton.value = distance > SHOW_BUTTON_THRESHOLD_PX
    if (distance <= FOLLOW_THRESHOLD_PX) following.value = true
    else if (element.scrollTop < Math.min(lastTop, seenEnd) - 1 && !isShorter) following.value = false
    remember(element)
    place = following.value ? undefined : findPlace(element)
  }

  function scrollToBottom(smooth = true): void {
    const element = panel.value
    if (!element) return
    following.value = true
    element.scrollTo({ top: element.scrollHeight, behavior: smooth && !wantsStillness() ? 'smooth' : 'instant' })
  }

  function press({ target }: Event): void {
    pressed = target instanceof Element ? target.closest('[aria-expanded]') : null
  }

  /** It has opened to more than the panel holds, and is read from its head. */
  function stayWithPressed(element: HTMLElement): void {
    const above = pressed ? element.getBoundingClientRect().top - pressed.getBoundingClientRect().top : 0
    pressed = null
    if (above <= 0) return
    following.value = false
    element.scrollTop -= above
  }

  const sizes = new ResizeObserver(() => {
    if (following.value) {
      // At once: a smooth scroll for each token would start over and over again.
      scrollToBottom(false)
      if (!panel.value) return
      // More may have come before this is told as scrolling.
      remember(panel.value)
      stayWithPressed(panel.value)
      return
    }
    if (panel.value) keepPlace(panel.value)
    look()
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
      element.addEventListener('click', press)
      onCleanup(() => {
        children.disconnect()
        sizes.disconnect()
        element.removeEventListener('scroll', look)
        element.removeEventListener('click', press)
      })
    },
    { immediate: true, flush: 'post' },
  )

  return { following, showScrollButton, scrollToBottom }
}
