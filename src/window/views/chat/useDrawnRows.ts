/**
 * Draws the rows of a long transcript when someone comes near them. A row that isn't drawn yet takes about its later room, so
 * the scroll bar is right from the start; once drawn it stays, with whatever was opened or selected in it. Looking takes a
 * few measurements, however long the list is.
 */
import { onScopeDispose, shallowReactive, watch, type Ref } from 'vue'

/** Drawn at once, newest first: what is seen when the conversation opens. */
const AT_ONCE = 8
/** A row may be long; the others wait for the next frame. */
const PER_FRAME = 2

export function useDrawnRows(
  panel: Ref<HTMLElement | null>,
  ids: Ref<readonly string[]>,
  rowAt: (index: number) => Element | undefined,
) {
  const drawn = shallowReactive(new Set(ids.value.slice(-AT_ONCE)))
  let frame = 0

  function look(): void {
    frame = 0
    const waiting = near().filter((id) => !drawn.has(id))
    for (const id of waiting.slice(0, PER_FRAME)) drawn.add(id)
    if (waiting.length > PER_FRAME) lookSoon()
  }

  function lookSoon(): void {
    frame ||= requestAnimationFrame(look)
  }

  /** Rows up to a page above and below what is seen, the nearest first. */
  function near(): string[] {
    if (!panel.value) return []
    const { top, bottom, height } = panel.value.getBoundingClientRect()
    const found: { id: string; distance: number }[] = []
    for (let index = firstBelow(top - height); index < ids.value.length; index++) {
      const row = rowAt(index)?.getBoundingClientRect()
      if (!row || row.top > bottom + height) break
      found.push({ id: ids.value[index]!, distance: Math.max(top - row.bottom, row.top - bottom) })
    }
    return found.sort((one, other) => one.distance - other.distance).map(({ id }) => id)
  }

  /** Rows lie one below the other, so a few looks find the place. */
  function firstBelow(edge: number): number {
    let [low, high] = [0, ids.value.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if ((rowAt(middle)?.getBoundingClientRect().bottom ?? Infinity) < edge) low = middle + 1
      else high = middle
    }
    return low
  }

  /** A message that is added now is meant to be seen. */
  watch(ids, (now, before) => {
    if (now.length <= before.length + AT_ONCE) for (const id of now.slice(before.length - 1)) drawn.add(id)
    lookSoon()
  })

  watch(
    panel,
    (element, _before, onCleanup) => {
      if (!element) return
      lookSoon()
      element.addEventListener('scroll', lookSoon, { passive: true })
      onCleanup(() => element.removeEventListener('scroll', lookSoon))
    },
    { immediate: true, flush: 'post' },
  )

  onScopeDispose(() => cancelAnimationFrame(frame))

  return { isDrawn: (id: string) => drawn.has(id) }
}
