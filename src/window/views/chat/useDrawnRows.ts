/**
 * Draws the rows of a long transcript when someone comes near them, and the others while the browser has nothing else to do:
 * screen readers and the search find only what is drawn. A row that isn't drawn yet takes about its later room, so the scroll
 * bar is right from the start; once drawn it stays, with whatever was opened or selected in it.
 */
import { onScopeDispose, shallowReactive, watch, type Ref } from 'vue'

/** So many messages that come together are meant to be seen; more are another conversation. */
const AT_ONCE = 8
/** A row may be long; the others wait for the next frame. */
const PER_FRAME = 2

export function useDrawnRows(
  panel: Ref<HTMLElement | null>,
  ids: Ref<readonly string[]>,
  /** Holds the rows in sheets, in the order of their ids. */
  list: Readonly<Ref<HTMLElement | null>>,
  /** What is seen when the conversation opens, so many of the newest. */
  atOnce: number,
) {
  const drawn = shallowReactive(new Set(ids.value.slice(-atOnce)))
  let frame = 0
  let idle = 0

  function look(): void {
    frame = 0
    const waiting = near().filter((id) => !drawn.has(id))
    for (const id of waiting.slice(0, PER_FRAME)) drawn.add(id)
    if (waiting.length > PER_FRAME) lookSoon()
  }

  function lookSoon(): void {
    frame ||= requestAnimationFrame(look)
  }

  /** From the end upwards, as they are read. */
  function drawWhenIdle(): void {
    idle ||= requestIdleCallback(() => {
      idle = 0
      const next = ids.value.findLast((id) => !drawn.has(id))
      if (next === undefined) return
      drawn.add(next)
      drawWhenIdle()
    })
  }

  /** Whoever goes on by keyboard may be faster. */
  function drawAround({ target }: FocusEvent): void {
    const sheets = [...(list.value?.children ?? [])]
    const place = sheets.flatMap((sheet) => [...sheet.children]).findIndex((row) => row.contains(target as Node))
    if (place >= 0) for (const id of ids.value.slice(Math.max(0, place - 1), place + 2)) drawn.add(id)
  }

  /**
   * Rows up to a page above and below what is seen, the nearest first. Sheets are looked at before their rows: to tell where
   * a row lies in one that is out of sight, the browser would have to lay it out.
   */
  function near(): string[] {
    if (!panel.value) return []
    const { top, bottom, height } = panel.value.getBoundingClientRect()
    const distanceOf = (element: Element) => {
      const place = element.getBoundingClientRect()
      return Math.max(top - place.bottom, place.top - bottom)
    }
    const found: { id: string; distance: number }[] = []
    let index = 0
    for (const sheet of list.value?.children ?? []) {
      if (distanceOf(sheet) <= height) {
        for (const [position, row] of [...sheet.children].entries()) {
          const id = ids.value[index + position]
          const distance = distanceOf(row)
          if (id !== undefined && distance <= height) found.push({ id, distance })
        }
      }
      index += sheet.childElementCount
    }
    return found.sort((one, other) => one.distance - other.distance).map(({ id }) => id)
  }

  /** A message that is added now is meant to be seen. */
  watch(ids, (now, before) => {
    if (now.length <= before.length + AT_ONCE) for (const id of now.slice(before.length - 1)) drawn.add(id)
    lookSoon()
    drawWhenIdle()
  })

  watch(
    panel,
    (element, _before, onCleanup) => {
      if (!element) return
      // Only the first frame brings the panel to its end.
      frame = requestAnimationFrame(() => {
        frame = 0
        lookSoon()
        drawWhenIdle()
      })
      element.addEventListener('scroll', lookSoon, { passive: true })
      element.addEventListener('focusin', drawAround)
      onCleanup(() => {
        element.removeEventListener('scroll', lookSoon)
        element.removeEventListener('focusin', drawAround)
      })
    },
    { immediate: true, flush: 'post' },
  )

  onScopeDispose(() => {
    cancelAnimationFrame(frame)
    if (idle) cancelIdleCallback(idle)
  })

  return { isDrawn: (id: string) => drawn.has(id) }
}
