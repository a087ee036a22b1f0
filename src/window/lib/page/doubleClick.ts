/**
 * Who double-clicks a button means it once. The second click isn't meant for what has taken the button's place by then:
 * Stop where Send was, the next answer's Delete. Nor shall it close what the first one has opened, or take the focus out
 * of it.
 */

/** For such buttons, by `v-bind`; of two that take each other's place, for both. */
export const singleClick = { 'data-single-click': '' }

/** The second click, should there be one, is for nobody. */
let isSwallowing = false

/**
 * For a click that closes what it fell on, as a menu: the second one would fall on whatever lay below, and move a slider
 * there. Ends with the next press that is no second one.
 */
export function swallowSecondClick(): void {
  isSwallowing = true
}

/** Not as listeners of the buttons: Vue would leave out the click itself if it comes as soon as its button. */
for (const press of ['mousedown', 'click'] as const) addEventListener(press, dropSecondClick, { capture: true })

function dropSecondClick(event: MouseEvent): void {
  const isMarked = event.target instanceof Element && event.target.closest('[data-single-click]') !== null
  if (event.detail < 2) isSwallowing = isMarked
  else if (isMarked || isSwallowing) {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
}
