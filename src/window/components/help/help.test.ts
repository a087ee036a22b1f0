/*
 * Checks contextual help in two parts: the layer that catches presses while help mode is on, and
 * the arithmetic that places its panel. The first test is one long run whose steps build on each
 * other: explain a control, press one without help, press one that stays usable, leave by Escape,
 * unmount.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { useContextualHelp } from '../../store/help/contextualHelp.ts'
import { toast } from '../../store/toast.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import ContextualHelpLayer from './ContextualHelpLayer.vue'
import { placePanel } from './panelPlace.ts'

beforeEach(() => void freshWindow())

test('in help mode a control explains itself and does nothing, and Escape leads out in two steps', async () => {
  // The inner `i` lets a press land inside a control instead of on it.
  document.body.innerHTML = `
    <button id="contextual-help-toggle"></button><button id="send-button"><i></i></button>
    <button id="unexplained"></button><button id="close" data-stays-usable></button>`
  const acted: string[] = []
  // These listeners stand for the controls' own actions. What help mode holds back never bubbles
  // up to the body, so `acted` lists just what got through.
  for (const type of ['pointerdown', 'mousedown', 'click'])
    document.body.addEventListener(type, ({ target }) => void acted.push(`${type} ${(target as Element).id}`))
  const shown = vi.spyOn(toast, 'show').mockReturnValue({ hide: () => {} })
  const help = useContextualHelp()
  help.toggle()
  const layer = mount(ContextualHelpLayer)
  const press = async (selector: string) => {
    // A press is all three events, since a control may act on any of them.
    for (const type of ['pointerdown', 'mousedown', 'click'])
      document.querySelector(selector)!.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true }))
    await flushPromises()
  }
  const escape = async () => {
    // Sent to the focused element, as a real key press would be.
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
    await flushPromises()
    return [help.active, help.panelOpen, document.activeElement?.id]
  }

  await press('#send-button i')
  const heading = document.querySelector('[role=dialog] h3')?.textContent
  const marked = document.querySelector('.zmbx-help-highlight')?.id
  expect([heading, marked, document.activeElement?.role]).toEqual(['Send', 'send-button', 'dialog'])
  await press('#unexplained')
  await press('#close')
  // Only the unexplained control leads to a toast; the one marked as usable acts as usual.
  expect(shown).toHaveBeenCalledTimes(1)
  expect(acted).toEqual(['pointerdown close', 'mousedown close', 'click close'])
  // The first Escape closes the panel and keeps help mode, the second ends the mode. Focus rests
  // on the toggle both times.
  expect(await escape()).toEqual([true, false, 'contextual-help-toggle'])
  expect(await escape()).toEqual([false, false, 'contextual-help-toggle'])

  // Unmounting has to give back the presses and the class on the body.
  layer.unmount()
  await press('#unexplained')
  expect([acted.at(-1), document.body.className]).toEqual(['click unexplained', ''])
})

// First row: 500 - 200 - 8 = 292. Second: above would be -204, so 4 + 32 + 8 = 44. Third: above
// gives -18 and below 14, so the margin of 16 wins, and left is held at 800 - 352 - 16 = 432.
test.each([
  ['above its control', { top: 500, left: 400, width: 40, height: 32 }, 200, { top: 292, left: 244, width: 352 }],
  ['below one at the top', { top: 4, left: 0, width: 40, height: 32 }, 200, { top: 44, left: 16, width: 352 }],
  ['whole, however tall', { top: 560, left: 780, width: 20, height: 32 }, 570, { top: 16, left: 432, width: 352 }],
])('the panel lies %s', (_where, anchor, height, place) => {
  expect(placePanel(anchor, height, { width: 800, height: 600 })).toEqual(place)
})
