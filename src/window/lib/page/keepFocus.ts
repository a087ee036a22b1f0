/**
 * A button that goes with what it did, such as the cross of a chip, would leave the keyboard nowhere: Escape would no
 * longer close the panel that it stood in, and a screen reader would begin anew. The focus goes to the prompt, or in a
 * panel or dialog to the nearest control that is left. One that can't be pressed while it works gets the focus back
 * afterwards.
 */
const CONTROLS = 'a[href], button, input, textarea'
/** Whoever takes a control away may have a better place for the focus. */
const GRACE_MS = 50

export function keepFocus(): void {
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    if (relatedTarget || !(target instanceof HTMLElement)) return
    if (target.matches(':disabled')) return returnTo(target)
    const heirs = heirsOf(target)
    setTimeout(() => target.isConnected || handOn(heirs), GRACE_MS)
  })
}

/**
 * For what takes the focus for a while: to be called when it gives it back. The control that had it may be gone by then, or
 * off, and the browser would leave the keyboard nowhere.
 */
export function keepPlaceOf(target: Element | null): () => void {
  const heirs = target instanceof HTMLElement ? heirsOf(target) : []
  return () => setTimeout(() => document.activeElement === document.body && handOn(heirs), GRACE_MS)
}

function handOn(heirs: readonly HTMLElement[]): void {
  if (isElsewhere()) return
  heirs.find((control) => control.checkVisibility() && !control.matches(':disabled'))?.focus({ preventScroll: true })
}

/** Whether the user has turned to something. A marked text has no focus, and would lose its mark to whoever takes it. */
export function isElsewhere(): boolean {
  return (
    (document.activeElement !== document.body && !isLeftOnButton(document.activeElement)) ||
    getSelection()?.isCollapsed === false
  )
}

/** A button that was pressed with the pointer keeps the focus, though nobody is at it any more. */
function isLeftOnButton(element: Element | null): boolean {
  return (
    element instanceof HTMLButtonElement &&
    !element.matches(':focus-visible') &&
    !element.closest('aside, [role$=dialog], [role=menu]') &&
    element.getAttribute('aria-expanded') !== 'true'
  )
}

/** Found while the control is still there. */
function heirsOf(target: HTMLElement): HTMLElement[] {
  const area = target.closest('aside, [role$=dialog]')
  const prompt = document.getElementById('prompt-input')
  if (!area && prompt) return [prompt]
  const controls = [...((area ?? target.closest('main'))?.querySelectorAll<HTMLElement>(CONTROLS) ?? [])]
  const place = controls.indexOf(target)
  return [...controls.slice(place + 1), ...controls.slice(0, place).reverse()]
}

/** Unless the user turns to something else meanwhile. What it did may also take it away. */
function returnTo(target: HTMLElement): void {
  const heirs = heirsOf(target)
  const changes = new MutationObserver(() => {
    if (target.isConnected && target.matches(':disabled')) return
    changes.disconnect()
    if (!target.isConnected) setTimeout(handOn, GRACE_MS, heirs)
    else if (!isElsewhere()) target.focus({ preventScroll: true })
  })
  changes.observe(target, { attributeFilter: ['disabled'] })
  changes.observe(document.body, { childList: true, subtree: true })
  document.addEventListener('focusin', () => changes.disconnect(), { once: true })
}
