/*
 * Checks where a dialog leaves the keyboard focus and which presses it lets through or swallows.
 * Each test mounts it into the real document, since focus and bubbling events need that, and waits
 * with settle after each change. Every dialog is unmounted at the end, because the tests share one
 * document.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import Dialog from './Dialog.vue'

/** The focus moves in a task of its own. */
const settle = () => new Promise((resolve) => setTimeout(resolve))
const find = (selector: string) => document.querySelector<HTMLElement>(selector)!

test('a dialog that was chosen from a menu gives the focus back to the button of that menu', async () => {
  document.body.innerHTML = `
    <button id="options"></button>
    <div role="menu" aria-labelledby="options"><div role="menuitem" tabindex="0"></div></div>`
  // The focus must be on the menu's item before the dialog opens, as that is the place it would
  // normally go back to.
  find('[role=menuitem]').focus()
  const dialog = mount(Dialog, { props: { open: true, title: 'Sure?' }, attachTo: document.body })
  await settle()
  // A menu closes once something is chosen, so the item is gone when the dialog closes. What
  // remains is the button that the menu's aria-labelledby names.
  find('[role=menu]').remove()

  expect(document.activeElement?.role).toBe('dialog')
  await dialog.setProps({ open: false })
  await settle()
  expect(document.activeElement?.id).toBe('options')
  dialog.unmount()
})

test('a dialog whose button has gone with its answer leaves the keyboard at the next one', async () => {
  document.body.innerHTML = '<aside><button id="remove"></button><button id="next"></button></aside>'
  find('#remove').focus()
  const dialog = mount(Dialog, { props: { open: true, title: 'Sure?' }, attachTo: document.body })
  await settle()
  // The button leaves while the dialog is still open, as when the answer deletes the entry it
  // belonged to.
  find('#remove').remove()
  await dialog.setProps({ open: false })
  await expect.poll(() => document.activeElement?.id).toBe('next')
  dialog.unmount()
})

test('a press on the title bar, by which the window is moved, leaves the focus in the dialog', async () => {
  const dialog = mount(Dialog, { props: { open: true, title: 'Sure?' }, attachTo: document.body })
  await settle()
  // Without cancelable, preventDefault would have no effect and the check below could never pass.
  const press = new MouseEvent('mousedown', { bubbles: true, cancelable: true })
  find('[data-window-drag]').dispatchEvent(press)
  // Else the browser takes the focus from the dialog.
  expect(press.defaultPrevented).toBe(true)
  dialog.unmount()
})

test('a press beside it closes a dialog, but for the second click on the button that opened it', async () => {
  const clock = vi.spyOn(performance, 'now').mockReturnValue(1000)
  const dialog = mount(Dialog, { props: { open: true, title: 'Sure?' }, attachTo: document.body })
  await settle()
  const closedByPressAt = async (now: number) => {
    clock.mockReturnValue(now)
    find('.veil').dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, pointerType: 'mouse' }))
    await settle()
    // The emitted events add up over the dialog's life, so the early press has to be tried before
    // the late one.
    return dialog.emitted('close') !== undefined
  }
  // The dialog opened at 1000. A press 200 ms later still counts as part of a double click and is
  // ignored; one after 600 ms closes it.
  expect([await closedByPressAt(1200), await closedByPressAt(1600)]).toEqual([false, true])
  clock.mockRestore()
  dialog.unmount()
})

test('the second click on the button that closes a dialog presses nothing that lay below it', async () => {
  const dialog = mount(Dialog, { props: { open: true, title: 'Sure?' }, attachTo: document.body })
  await settle()
  await dialog.setProps({ open: false })
  await settle()
  const clicked = vi.fn()
  document.body.addEventListener('click', clicked)
  // detail is the number of the click in a quick series. The 2 comes right after the closing and
  // must not arrive; the 1 is a fresh click and must.
  for (const detail of [2, 1]) document.body.dispatchEvent(new MouseEvent('click', { detail, bubbles: true }))
  expect(clicked.mock.calls.map(([{ detail }]) => detail)).toEqual([1])
  document.body.removeEventListener('click', clicked)
  dialog.unmount()
})
