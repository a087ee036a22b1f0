/**
 * Draws of a long list only the rows in sight. Heights are known beforehand, so scrolling measures nothing; the host
 * puts empty space of `before` and `after` pixels in place of the others.
 */
import { useVirtualizer } from '@tanstack/vue-virtual'
import { computed, type ComputedRef, type Ref } from 'vue'

/** Drawn beyond the edges, so that none is missing while the user scrolls or tabs on. */
const MORE_ROWS = 6

interface RowWindow {
  first: number
  end: number
  before: number
  after: number
}

export function useRowWindow(
  scroller: Readonly<Ref<HTMLElement | null>>,
  heights: () => number[],
): ComputedRef<RowWindow> {
  const list = useVirtualizer(
    computed(() => {
      const rows = heights()
      return {
        count: rows.length,
        getScrollElement: () => scroller.value,
        estimateSize: (index: number) => rows[index]!,
        // Another list has other heights at the same places.
        getItemKey: (index: number) => `${index}:${rows[index]}`,
        overscan: MORE_ROWS,
      }
    }),
  )
  return computed(() => {
    const drawn = list.value.getVirtualItems()
    const [first, last] = [drawn[0], drawn.at(-1)]
    const height = list.value.getTotalSize()
    if (!first || !last) return { first: 0, end: 0, before: 0, after: height }
    return { first: first.index, end: last.index + 1, before: first.start, after: height - last.end }
  })
}
