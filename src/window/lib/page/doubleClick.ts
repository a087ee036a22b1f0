/**
 * Who double-clicks a button means it once. The second click isn't meant for what has taken the button's place by then:
 * Stop where Send was, the next answer's Delete.
 */
export function isSecondClick({ detail }: MouseEvent): boolean {
  return detail > 1
}
