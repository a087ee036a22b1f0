/**
 * Who double-clicks a button means it once. The second click isn't meant for what has taken the button's place by then:
 * Stop where Send was, the next answer's Delete.
 */
export function isSecondClick({ detail }: MouseEvent): boolean {
  return detail > 1
}

/**
 * For buttons that open and close something, by `v-bind`: a double click would do both, or take the focus out of what it
 * has opened.
 */
export const singleClick = { onMousedownCapture: dropSecondClick, onClickCapture: dropSecondClick }

function dropSecondClick(event: MouseEvent): void {
  if (!isSecondClick(event)) return
  event.preventDefault()
  event.stopImmediatePropagation()
}

/**
 * For a click that closes what it fell on, as a menu: the second one would fall on whatever lay below, and move a slider
 * there. Ends with the next press that is no second one.
 */
export function swallowSecondClick(): void {
  for (const press of PRESSES) addEventListener(press, swallow, { capture: true })
}

const PRESSES = ['mousedown', 'click'] as const

function swallow(event: MouseEvent): void {
  dropSecondClick(event)
  if (isSecondClick(event)) return
  for (const press of PRESSES) removeEventListener(press, swallow, { capture: true })
}
