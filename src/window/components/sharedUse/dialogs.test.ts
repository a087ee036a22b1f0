/*
 * Tests two dialogs of a Shared Use station: the one that resets the station after a countdown,
 * and the one that asks for a passcode. Timers are faked, so the twenty seconds pass at once and
 * only when a test moves them on. The dialogs are attached to the page and looked up through
 * `document`, not through the mounted wrapper.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useDemoMode } from '../../store/sharedUse/demoMode.ts'
import { freshWindow } from '../../testing/freshWindow.ts'
import DemoModeAutoresetDialog from './DemoModeAutoresetDialog.vue'
import DemoModePasscodeDialog from './DemoModePasscodeDialog.vue'

beforeEach(() => {
  vi.useFakeTimers()
  freshWindow()
})
afterEach(() => {
  // Clears whatever a dialog left on the page, as `buttons` would otherwise find it in the next
  // test.
  document.body.innerHTML = ''
  vi.useRealTimers()
})

const buttons = () => [...document.querySelectorAll('button')]
/**
 * Does nothing when no button matches, so a test has to check the effect of the press.
 */
const press = (label: string) =>
  buttons()
    .find((button) => button.textContent?.trim().startsWith(label))
    ?.click()

test('nobody answers for twenty seconds: the station starts afresh, once', async () => {
  // The real reset is replaced, so only the number of calls is checked.
  const resetDemo = vi.spyOn(useDemoMode(), 'resetDemo').mockResolvedValue()
  const dialog = mount(DemoModeAutoresetDialog, { attachTo: document.body })
  await flushPromises()
  const seen = [buttons()[0]?.textContent]
  await vi.advanceTimersByTimeAsync(19_000)
  seen.push(buttons()[0]?.textContent)
  expect([seen, resetDemo.mock.calls.length]).toEqual([['Reset (20)', 'Reset (1)'], 0])
  // Five more seconds run well past the end of the countdown. A timer that went on after zero
  // would show up as a second call.
  await vi.advanceTimersByTimeAsync(5000)
  expect(resetDemo).toHaveBeenCalledOnce()
  dialog.unmount()
})

test('a visitor who stays is left alone', async () => {
  const demoMode = useDemoMode()
  const resetDemo = vi.spyOn(demoMode, 'resetDemo').mockResolvedValue()
  demoMode.showResetDialog = true
  const dialog = mount(DemoModeAutoresetDialog, { attachTo: document.body })
  await vi.advanceTimersByTimeAsync(19_000)
  press('Stay')
  expect(demoMode.showResetDialog).toBe(false)
  dialog.unmount()
  // This would be second 24. The countdown has to end with the dialog, or the station would be
  // reset under a visitor who chose to stay.
  await vi.advanceTimersByTimeAsync(5000)
  expect(resetDemo).not.toHaveBeenCalled()
})

test('a wrong passcode stays to be mended, the right one is handed on, and a new opening starts empty', async () => {
  const verify = vi.fn(async (entered: string) => entered === 'open')
  const dialog = mount(DemoModePasscodeDialog, { props: { open: true, verify }, attachTo: document.body })
  await flushPromises()
  const field = () => document.querySelector('input') as HTMLInputElement
  const enter = async (text: string) => {
    // Setting the value alone goes unnoticed by Vue; the `input` event tells the component about
    // it. `requestSubmit` then fires the form's submit event, which `submit` would not.
    field().value = text
    field().dispatchEvent(new Event('input'))
    document.querySelector('form')?.requestSubmit()
    await flushPromises()
  }
  await enter('opne')
  expect([field().value, document.querySelector('[role=alert]')?.textContent, dialog.emitted('confirmed')]).toEqual([
    'opne',
    'That passcode is wrong. Please try again.',
    undefined,
  ])
  // Closing and opening again through the prop has to clear both the mistyped text and the error.
  await dialog.setProps({ open: false })
  await dialog.setProps({ open: true })
  await flushPromises()
  expect([field().value, document.querySelector('[role=alert]')]).toEqual(['', null])
  await enter('open')
  // The accepted passcode goes along with `confirmed`, once, and the dialog asks its parent to
  // close it. The wrong attempt added nothing to either event.
  expect([dialog.emitted('confirmed'), dialog.emitted('update:open')]).toEqual([[['open']], [[false]]])
  dialog.unmount()
})
