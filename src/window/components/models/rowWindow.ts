/**
 * Draws of a long list only the rows in sight. Heights are known beforehand, so scrolling measures nothing; the host
 * puts empty space of `before` and `after` pixels in place of the others.
 */
import { computed, onBeforeUnmount, ref, watch, type ComputedRef, type Ref } from 'vue'

/** Rows are drawn this far beyond the edges, so that none is missing while the user scrolls or tabs on. */
const MARGIN = 200

export interface RowWindow {
  first: number
  end: number
  before: number
  after: number
}

export function useRowWindow(
  scroller: Readonly<Ref<HTMLElement | null>>,
  heights: () => number[],
): ComputedRef<RowWindow> {
  const top = ref(0)
  const height = ref(0)
  const read = () => {
    top.value = scroller.value?.scrollTop ?? 0
    height.value = scroller.value?.clientHeight ?? 0
  }
  const resized = new ResizeObserver(read)

  watch(
    scroller,
    (element, _before, onCleanup) => {
      if (!element) return
      read()
      resized.observe(element)
      element.addEventListener('scroll', read, { passive: true })
      onCleanup(() => element.removeEventListener('scroll', read))
    },
    { immediate: true, flush: 'post' },
  )
  onBeforeUnmount(() => resized.disconnect())

  /** Where each row begins, and where the last one ends. */
  const edges = computed(() => {
    const all = [0]
    for (const row of heights()) all.push(all[all.length - 1] + row)
    return all
  })

  return computed(() => {
    const count = edges.value.length - 1
    const first = Math.max(0, edges.value.findIndex((edge) => edge > top.value - MARGIN) - 1)
    const beyond = edges.value.findIndex((edge) => edge > top.value + height.value + MARGIN)
    const end = beyond === -1 ? count : beyond
    return {
      first: Math.min(first, end),
      end,
      before: edges.value[Math.min(first, end)],
      after: edges.value[count] - edges.value[end],
    }
  })
}
