/**
 * The tour and the hint dots stand beside controls that others draw, and stay there however the window changes: the browser
 * places them by names that a style gives those controls, also ones that appear only later.
 */
export function anchorName(id: string): string {
  return `--help-${CSS.escape(id)}`
}

/** `state` is a selector that the controls have to match, too. */
export function anchorStyle(ids: readonly string[], state = ''): string {
  return ids.map((id) => `#${CSS.escape(id)}${state} { anchor-name: ${anchorName(id)} }`).join('\n')
}
