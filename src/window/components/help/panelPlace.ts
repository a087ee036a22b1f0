import type { HelpAnchor } from '../../store/help/contextualHelp.ts'

const WIDTH = 352
const WINDOW_MARGIN = 16
const GAP = 8

/** Above the control where there is room, else below it, and always whole within the window. In pixels. */
export function placePanel(
  anchor: HelpAnchor,
  panelHeight: number,
  view: { width: number; height: number },
): { left: number; top: number; width: number } {
  const width = Math.min(WIDTH, view.width - 2 * WINDOW_MARGIN)
  const centred = anchor.left + anchor.width / 2 - width / 2
  const above = anchor.top - panelHeight - GAP
  const below = Math.min(anchor.top + anchor.height + GAP, view.height - panelHeight - WINDOW_MARGIN)
  return {
    left: Math.max(WINDOW_MARGIN, Math.min(centred, view.width - width - WINDOW_MARGIN)),
    top: Math.max(WINDOW_MARGIN, above < WINDOW_MARGIN ? below : above),
    width,
  }
}
